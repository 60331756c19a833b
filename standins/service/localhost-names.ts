/**
 * Preload (`node --import …/localhost-names.ts`) for a program that uses this service: names that end in
 * ".localhost" mean this machine. Browsers know that by themselves; some systems' resolvers do not.
 */
import dns from 'node:dns'

const ask = dns.lookup

function lookup(host: string, ...rest: unknown[]): void {
  const name = /\.localhost\.?$/i.test(host) ? '127.0.0.1' : host
  ;(ask as (...all: unknown[]) => void)(name, ...rest)
}

// The sockets of Node.js take the function from the module anew for each connection.
dns.lookup = Object.assign(lookup, { __promisify__: ask.__promisify__ }) as typeof dns.lookup
