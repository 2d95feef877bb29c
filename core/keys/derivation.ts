import { Worker } from 'node:worker_threads'
import { RpcError } from '#rpc/errors'

/** A foreign file can ask for more work than anybody waits for. */
const LIMIT_MS = 60_000

export type Derivation =
  | { kind: 'bcrypt'; passphrase: string; salt: Uint8Array; rounds: number; length: number }
  | { kind: 'pem'; passphrase: string; text: string }

/**
 * Turns a passphrase into a key beside the event loop. "bcrypt" gives the key, "pem" the opened file as PKCS#8; what
 * the worker throws comes with its code.
 */
export async function derive(derivation: Derivation): Promise<Buffer> {
  const worker = new Worker(new URL('./derivation-worker.ts', import.meta.url), { workerData: derivation })
  const timer = setTimeout(() => void worker.terminate(), LIMIT_MS)
  try {
    return await new Promise<Buffer>((resolve, reject) => {
      worker.once('message', (bytes: Uint8Array) => resolve(Buffer.from(bytes)))
      worker.once('error', reject)
      worker.once('exit', () => reject(new RpcError('KEY_UNSUPPORTED', 'The key takes too long to open')))
    })
  } finally {
    clearTimeout(timer)
  }
}
