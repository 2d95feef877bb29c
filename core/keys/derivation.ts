import { Worker } from 'node:worker_threads'
import { RpcError } from '#rpc/errors'

/** An imported file can demand an unreasonable amount of work. */
const LIMIT_MS = 60_000

export type Derivation =
  | { kind: 'bcrypt'; passphrase: string; salt: Uint8Array; rounds: number; length: number }
  | { kind: 'pem'; passphrase: string; text: string }

/**
 * Derives a key from a passphrase in a worker thread, so that the event loop stays free. "bcrypt" returns the derived
 * key, "pem" the decrypted file as PKCS#8. Errors of the worker keep their `code`.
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
