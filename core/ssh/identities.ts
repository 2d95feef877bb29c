import { RpcError } from '#rpc/errors'
import type { KeyMaterial } from '#rpc/types'
import { type KeyFile, readKeyFile } from '../keys/key-file.ts'
import { type PrivateKey, signWith } from '../keys/private-key.ts'
import type { Identity } from './ssh2.ts'

const PASSPHRASE_TRIES = 3

/** Asks the person; fails when they cancel. */
export type AskPassphrase = (keyRef: string, attempt: number) => Promise<string>

/**
 * What a key can log in as: its certificate, then itself. The private key is opened when the server wants a
 * signature, or before it is offered where its file does not show the public half.
 */
export async function identitiesOf(material: KeyMaterial, ask: AskPassphrase): Promise<Identity[]> {
  const { keyRef, privateKey, certificate } = material
  const file = readKeyFile(privateKey)
  let opened: Promise<PrivateKey> | undefined
  const open = (): Promise<PrivateKey> => (opened ??= openAsking(file, material, ask))
  const blob = file.blob ?? (await open()).blob
  const sign = async (data: Buffer, algorithm: string): Promise<Buffer> => signWith(await open(), data, algorithm)
  const certified = certificate?.trim().split(/\s+/)[1]
  return [
    ...(certified ? [{ blob: Buffer.from(certified, 'base64'), comment: keyRef, keyRef, sign }] : []),
    { blob, comment: keyRef, keyRef, sign },
  ]
}

async function openAsking(file: KeyFile, { keyRef, passphrase }: KeyMaterial, ask: AskPassphrase): Promise<PrivateKey> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await file.open(passphrase)
    } catch (error) {
      const canRetry = isPassphraseProblem(error) && attempt <= PASSPHRASE_TRIES
      if (!canRetry) throw error
      passphrase = await ask(keyRef, attempt)
    }
  }
}

export function isPassphraseProblem(error: unknown): error is RpcError {
  return error instanceof RpcError && error.kind.startsWith('KEY_PASSPHRASE_')
}
