import type { KeyObject } from 'node:crypto'
import { RpcError } from '#rpc/errors'
import type { KeyMaterial } from '#rpc/types'
import { openPrivateKey, publicBlob, readPublicHalf, signWith } from './private-key.ts'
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
  let opened: Promise<KeyObject> | undefined
  const open = (): Promise<KeyObject> => (opened ??= openAsking(material, ask))
  const blob = readPublicHalf(privateKey) ?? publicBlob(await open())
  const sign = async (data: Buffer, algorithm: string): Promise<Buffer> => signWith(await open(), data, algorithm)
  const certified = certificate?.trim().split(/\s+/)[1]
  return [
    ...(certified ? [{ blob: Buffer.from(certified, 'base64'), comment: keyRef, keyRef, sign }] : []),
    { blob, comment: keyRef, keyRef, sign },
  ]
}

async function openAsking({ keyRef, privateKey, passphrase }: KeyMaterial, ask: AskPassphrase): Promise<KeyObject> {
  for (let attempt = 1; ; attempt++) {
    try {
      return openPrivateKey(privateKey, passphrase)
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
