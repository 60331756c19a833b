import 'reflect-metadata'
import { webcrypto } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import * as x509 from '@peculiar/x509'
import { DAY_MS } from '../core/time.ts'
import type { CertificateFiles } from './certificates.ts'

const ALGORITHM = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }

const pem = (label: string, bytes: ArrayBuffer): string =>
  `-----BEGIN ${label}-----\n${Buffer.from(bytes)
    .toString('base64')
    .match(/.{1,64}/g)!
    .join('\n')}\n-----END ${label}-----\n`

const privateKeyPem = async (key: webcrypto.CryptoKey) =>
  pem('PRIVATE KEY', await webcrypto.subtle.exportKey('pkcs8', key))

const newKeys = () => webcrypto.subtle.generateKey(ALGORITHM, true, ['sign', 'verify'])

const serialNumber = () => `01${Buffer.from(webcrypto.getRandomValues(new Uint8Array(15))).toString('hex')}`

interface Authority {
  certificate: x509.X509Certificate
  key: webcrypto.CryptoKey
}

async function createAuthority(certificateFile: string, keyFile: string): Promise<Authority> {
  const keys = await newKeys()
  const certificate = await x509.X509CertificateGenerator.createSelfSigned({
    serialNumber: serialNumber(),
    name: 'CN=Quelvar local service authority',
    notBefore: new Date(Date.now() - DAY_MS),
    notAfter: new Date(Date.now() + 3650 * DAY_MS),
    signingAlgorithm: ALGORITHM,
    keys,
    extensions: [
      new x509.BasicConstraintsExtension(true, 0, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.keyCertSign | x509.KeyUsageFlags.cRLSign, true),
      await x509.SubjectKeyIdentifierExtension.create(keys.publicKey),
    ],
  })
  writeFileSync(keyFile, await privateKeyPem(keys.privateKey), { mode: 0o600 })
  writeFileSync(certificateFile, `${certificate.toString('pem')}\n`)
  return { certificate, key: keys.privateKey }
}

async function readAuthority(certificateFile: string, keyFile: string): Promise<Authority | undefined> {
  if (!existsSync(certificateFile) || !existsSync(keyFile)) return undefined
  const certificate = new x509.X509Certificate(readFileSync(certificateFile, 'utf8'))
  if (certificate.notAfter.getTime() < Date.now() + 30 * DAY_MS) return undefined
  const der = x509.PemConverter.decodeFirst(readFileSync(keyFile, 'utf8'))
  return { certificate, key: await webcrypto.subtle.importKey('pkcs8', der, ALGORITHM, true, ['sign']) }
}

/** Writes a certificate for these hosts, and the authority that signs it when there is none with some life left. */
export async function makeCertificates(hosts: string[], files: CertificateFiles): Promise<void> {
  x509.cryptoProvider.set(webcrypto as never)
  const authority =
    (await readAuthority(files.authority, files.authorityKey)) ??
    (await createAuthority(files.authority, files.authorityKey))
  const keys = await newKeys()
  const certificate = await x509.X509CertificateGenerator.create({
    serialNumber: serialNumber(),
    subject: `CN=${hosts[0]}`,
    issuer: authority.certificate.subject,
    notBefore: new Date(Date.now() - DAY_MS),
    notAfter: new Date(Date.now() + 90 * DAY_MS),
    signingAlgorithm: ALGORITHM,
    signingKey: authority.key,
    publicKey: keys.publicKey,
    extensions: [
      new x509.BasicConstraintsExtension(false, undefined, true),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.digitalSignature, true),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth]),
      new x509.SubjectAlternativeNameExtension(
        hosts.map((value) => ({ type: /^[\d.]+$/.test(value) ? 'ip' : 'dns', value })),
      ),
      await x509.AuthorityKeyIdentifierExtension.create(authority.certificate, false),
    ],
  })
  writeFileSync(files.key, await privateKeyPem(keys.privateKey), { mode: 0o600 })
  writeFileSync(files.certificate, `${certificate.toString('pem')}\n${authority.certificate.toString('pem')}\n`)
}
