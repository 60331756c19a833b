// @ts-check
/**
 * Preload (`node --import …/localhost-names.mjs`) for a program that uses this service: names that end in
 * ".localhost" mean this machine. Browsers know that by themselves; some systems' resolvers do not.
 * Plain JavaScript, since older runtimes that such a program starts inherit it.
 */
import dns from 'node:dns'

const ask = dns.lookup

/** @param {string} host @param {any[]} rest */
const lookup = (host, ...rest) => Reflect.apply(ask, dns, [/\.localhost\.?$/i.test(host) ? '127.0.0.1' : host, ...rest])

// The sockets of Node.js take the function from the module anew for each connection.
dns.lookup = Object.assign(lookup, { __promisify__: ask.__promisify__ })
