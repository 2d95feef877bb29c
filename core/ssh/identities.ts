import type { CertInfo } from '#core-model/keys/key-types'
import { RpcError } from '#rpc/errors'
import type { KeyMaterial, LogLevel } from '#rpc/types'
import { type KeyFile, readKeyFile } from '../keys/key-file.ts'
import { isOnSecurityKey, type PrivateKey, signWith } from '../keys/private-key.ts'
import { signOnSecurityKey } from '../keys/security-key-signature.ts'
import { type Certificate, readCertificate } from './certificate.ts'
import type { Identity } from './ssh2.ts'

const PASSPHRASE_TRIES = 3

/** What a key needs from the person. Each question rejects if they cancel. */
export interface KeyCallbacks {
  readonly signal: AbortSignal
  askPassphrase(keyRef: string, attempt: number): Promise<string>
  askPin(): Promise<string>
  untilTouched<Value>(keyRef: string, work: Promise<Value>): Promise<Value>
  log(level: LogLevel, message: string): void
}

/** The public key, if it is known without opening the private one. */
export function publicHalfOf({ privateKey, publicKey, passphrase }: KeyMaterial): Buffer | undefined {
  const file = privateKey ? readKeyFile(privateKey) : undefined
  // A .pub file may be left over from an earlier key, so it counts only for a key that is locked.
  const isLocked = !file || (file.isEncrypted && passphrase === undefined)
  return file?.blob ?? (isLocked && publicKey ? blobIn(publicKey) : undefined)
}

const blobIn = (line: string): Buffer => Buffer.from(line.trim().split(/\s+/)[1] ?? '', 'base64')

/**
 * The identities that a key can log in with: its certificates, then the key itself. The private key is decrypted only
 * when the server wants a signature, or earlier if nothing reveals the public key. An agent that holds the key signs
 * without its passphrase.
 */
export async function identitiesOf(
  material: KeyMaterial,
  callbacks: KeyCallbacks,
  agentKeys: () => Promise<Identity[]> = async () => [],
): Promise<Identity[]> {
  const { keyRef, name = keyRef, privateKey, publicKey, passphrase, certificates = [] } = material
  const file = privateKey || !publicKey ? readKeyFile(privateKey) : undefined
  let opened: Promise<PrivateKey> | undefined
  const open = (whole: KeyFile): Promise<PrivateKey> => (opened ??= openAsking(whole, material, callbacks))
  const blob = publicHalfOf(material) ?? (await open(file!)).blob
  const isLocked = !file || (file.isEncrypted && passphrase === undefined)
  const inAgent = isLocked ? await agentKeys().catch(() => []) : []
  const held = inAgent.find((identity) => identity.blob.equals(blob))
  if (!file && !held) throw new Error(`${name} has no private key here, and is not in the agent`)
  const sign = async (data: Buffer, algorithm: string): Promise<Buffer> => {
    if (held) return held.sign(data, algorithm)
    const key = await open(file!)
    if (!isOnSecurityKey(key)) return signWith(key, data, algorithm)
    return signOnSecurityKey(key, data, {
      signal: callbacks.signal,
      askPin: () => callbacks.askPin(),
      untilTouched: (work) => callbacks.untilTouched(keyRef, work),
    })
  }
  const certified = certificates.flatMap((line) => certificateOf(line, blob, callbacks) ?? [])
  return [...certified, blob].map((offered) => ({ blob: offered, comment: name, keyRef, sign }))
}

/** Undefined if it is not for this key: some servers end the connection over it, though the key itself would log in. */
function certificateOf(line: string, key: Buffer, callbacks: KeyCallbacks): Buffer | undefined {
  const blob = blobIn(line)
  const { publicKey, info } = readable(blob) ?? {}
  if (!info || !publicKey?.equals(key)) {
    callbacks.log('warn', 'The certificate is left out: it is broken, or for another key')
    return undefined
  }
  const problem = clockProblem(info, Date.now())
  if (problem) callbacks.log('warn', `The certificate ${problem} by this computer's clock. The host decides`)
  return blob
}

function readable(certificate: Buffer): Certificate | undefined {
  try {
    return readCertificate(certificate)
  } catch {
    return undefined
  }
}

function clockProblem({ validAfter, validBefore }: CertInfo, now: number): string | undefined {
  if (validAfter > now) return 'is not valid yet'
  return validBefore !== 0 && validBefore <= now ? 'has expired' : undefined
}

async function openAsking(
  file: KeyFile,
  { keyRef, passphrase, isUsual }: KeyMaterial,
  callbacks: KeyCallbacks,
): Promise<PrivateKey> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await file.open(passphrase)
    } catch (error) {
      const canRetry = isPassphraseProblem(error) && attempt <= PASSPHRASE_TRIES
      if (!canRetry) throw error
      passphrase = await callbacks.askPassphrase(keyRef, attempt)
      // As with `ssh`, the login then goes on without it. The host's own key is not given up for an empty answer.
      if (isUsual && passphrase === '') throw new Error(`${keyRef} stays locked`, { cause: error })
    }
  }
}

export function isPassphraseProblem(error: unknown): error is RpcError {
  return error instanceof RpcError && error.kind.startsWith('KEY_PASSPHRASE_')
}
