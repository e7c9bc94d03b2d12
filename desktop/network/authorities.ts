import { readFileSync } from 'node:fs'
import * as tls from 'node:tls'
import { ignore } from '../log.ts'

/** Where Linux distributions keep the certificates that the system trusts. */
const bundles = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
]

/** Only Node 22.15 and later have it. */
const { getCACertificates } = tls as { getCACertificates?(type: 'system'): string[] }

/**
 * Trusts the authorities of the system, such as a school's own, beside those that Node brings along. Slow to
 * make, as it parses hundreds of certificates.
 */
export function createSecureContext(environment = process.env): tls.SecureContext {
  const extra = read(environment.NODE_EXTRA_CA_CERTS)
  return tls.createSecureContext({
    ca: [...tls.rootCertificates, ...extra, ...systemCertificates(environment.SSL_CERT_FILE)],
  })
}

function systemCertificates(bundle: string | undefined): string[] {
  if (process.platform !== 'linux') return getCACertificates?.('system') ?? []
  return [bundle, ...bundles].map(read).find(({ length }) => length) ?? []
}

/** A PEM file, which may hold many certificates; nothing if there is none. */
function read(file: string | undefined): string[] {
  try {
    return file ? [readFileSync(file, 'utf8')] : []
  } catch (error) {
    return ignore(`read ${file}`)(error) ?? []
  }
}
