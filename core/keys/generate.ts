/*
 * Creates key pairs, in software or on a security key, and returns the text of the private key
 * file together with facts about the key. Both ways yield a `PrivateKey`, which `describeNewKey`
 * then turns into the result.
 */
import { generateKeyPair, type KeyObject } from 'node:crypto'
import { promisify } from 'node:util'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import { keyInfo } from './key-types.ts'
import { writeOpenSshFile } from './openssh-file.ts'
import { fromKeyObject, type PrivateKey } from './private-key.ts'
import { createOnSecurityKey } from './security-keys.ts'

const CURVES: Record<number, string> = { 256: 'P-256', 384: 'P-384', 521: 'P-521' }
/** The limits and the default of OpenSSH. */
const RSA_BITS = { smallest: 1024, usual: 3072, largest: 16384 }

type NewKey = Result<'keys.generate'>

export async function generateKey(request: Params<'keys.generate'>, signal: AbortSignal): Promise<NewKey> {
  const { type, bits, comment, passphrase } = request
  const isOnDevice = type === 'sk-ed25519' || type === 'sk-ecdsa'
  const key = isOnDevice
    ? await createOnSecurityKey(request, signal)
    : fromKeyObject(await generate(type, bits), comment)
  return describeNewKey(key, passphrase)
}

/** The key file's text and the facts about the key. */
export async function describeNewKey(key: PrivateKey, passphrase?: string): Promise<NewKey> {
  // An empty passphrase counts as none, so the key is then described as not encrypted.
  return {
    ...keyInfo(key.blob, key.comment, Boolean(passphrase)),
    privateKey: await writeOpenSshFile(key, passphrase),
  }
}

async function generate(type: 'ed25519' | 'ecdsa' | 'rsa', bits: number | undefined): Promise<KeyObject> {
  if (type === 'ed25519') return (await promisify(generateKeyPair)('ed25519')).privateKey
  if (type === 'ecdsa') {
    // Without `bits` the curve is P-256. A size such as 224 has no entry and is rejected.
    const namedCurve = CURVES[bits ?? 256]
    if (!namedCurve) throw wrongBits()
    return (await promisify(generateKeyPair)('ec', { namedCurve })).privateKey
  }
  const modulusLength = bits ?? RSA_BITS.usual
  // Both limits are themselves allowed: 1024 and 16384 pass, 1023 and 16385 do not. Checking first
  // keeps an excessive size from starting a very long computation.
  if (modulusLength < RSA_BITS.smallest || modulusLength > RSA_BITS.largest) throw wrongBits()
  return (await promisify(generateKeyPair)('rsa', { modulusLength })).privateKey
}

function wrongBits(): RpcError {
  return new RpcError('INVALID_PARAMS', 'There is no such key size', { field: 'bits' })
}
