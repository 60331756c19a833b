import { createHash, X509Certificate } from 'node:crypto'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { DAY_MS } from '../core/time.ts'

export type CertificateFiles = { authority: string; authorityKey: string; certificate: string; key: string }

export interface Certificates {
  /** PEM file of the authority: whoever is to trust the storage reads it. */
  authorityFile: string
  /** For a browser that trusts an authority by the hash of its key. */
  authorityKeyHash: string
  certificate: string
  key: string
}

/** What an earlier start has made, as long as it still serves. */
function readCertificates(hosts: string[], files: CertificateFiles): Certificates | undefined {
  try {
    const [certificate, key] = [readFileSync(files.certificate, 'utf8'), readFileSync(files.key, 'utf8')]
    const own = new X509Certificate(certificate)
    const authority = new X509Certificate(readFileSync(files.authority))
    const isFor = (host: string) => (/^[\d.]+$/.test(host) ? own.checkIP(host) : own.checkHost(host)) !== undefined
    if (Date.parse(own.validTo) < Date.now() + 7 * DAY_MS || !own.verify(authority.publicKey) || !hosts.every(isFor))
      return undefined
    const authorityKey = authority.publicKey.export({ type: 'spki', format: 'der' })
    return {
      authorityFile: files.authority,
      authorityKeyHash: createHash('sha256').update(authorityKey).digest('base64'),
      certificate,
      key,
    }
  } catch {
    return undefined
  }
}

/** A certificate for these hosts, of an authority that lives with the state folder. */
export async function certificatesFor(hosts: string[], folder: string): Promise<Certificates> {
  const files: CertificateFiles = {
    authority: path.join(folder, 'authority.pem'),
    authorityKey: path.join(folder, 'authority-key.pem'),
    certificate: path.join(folder, 'certificate.pem'),
    key: path.join(folder, 'certificate-key.pem'),
  }
  const known = readCertificates(hosts, files)
  if (known) return known
  // What makes them takes longer to load than all the rest of the service.
  const { makeCertificates } = await import('./makeCertificates.ts')
  await makeCertificates(hosts, files)
  const made = readCertificates(hosts, files)
  if (!made) throw new Error('The certificate of the storage could not be made')
  return made
}
