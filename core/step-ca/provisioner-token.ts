import { randomBytes } from 'node:crypto'
import { compactDecrypt, errors, importJWK, type JWK, SignJWT } from 'jose'
import { RpcError } from '#rpc/errors'
import type { Authority, Provisioner } from './authority.ts'

/** step-ca uses up to 600,000. The library's default limit is 10,000. */
const MOST_ROUNDS = 1_000_000

/** The requested content of the certificate, with step-ca's names. */
export interface SshOptions {
  certType: 'user'
  keyID: string
  principals: string[]
  /** A duration such as "3600s". */
  validBefore?: string
}

/** Creates the one-time token that authorizes a certificate, signed with the provisioner's key. */
export async function provisionerToken(
  authority: Authority,
  provisioner: Extract<Provisioner, { type: 'JWK' }>,
  password: string,
  ssh: SshOptions,
): Promise<string> {
  const { kid } = provisioner.key
  if (!provisioner.encryptedKey) throw new RpcError('KEY_UNSUPPORTED', 'The CA keeps no key for this provisioner')
  const jwk = await openKey(provisioner.encryptedKey, password)
  const alg = jwk.alg ?? 'ES256'
  return (
    new SignJWT({ sha: authority.rootFingerprint, step: { ssh } })
      .setProtectedHeader({ alg, kid, typ: 'JWT' })
      .setIssuer(provisioner.name)
      // Only the server's own host name: it does not know about a proxy in front of it.
      .setAudience(`https://${new URL(authority.url).host}/1.0/ssh/sign`)
      .setSubject(ssh.keyID)
      .setJti(randomBytes(32).toString('hex'))
      .setIssuedAt()
      .setNotBefore('0s')
      .setExpirationTime('5m')
      .sign(await importJWK(jwk, alg))
  )
}

async function openKey(encrypted: string, password: string): Promise<JWK> {
  try {
    const { plaintext } = await compactDecrypt(encrypted, Buffer.from(password), {
      keyManagementAlgorithms: ['PBES2-HS256+A128KW', 'PBES2-HS384+A192KW', 'PBES2-HS512+A256KW'],
      maxPBES2Count: MOST_ROUNDS,
    })
    return JSON.parse(Buffer.from(plaintext).toString()) as JWK
  } catch (error) {
    if (!(error instanceof errors.JWEDecryptionFailed)) throw error
    throw new RpcError('KEY_PASSPHRASE_WRONG', 'The provisioner has another password')
  }
}
