/*
 * Performs one key derivation in a worker thread and posts the resulting bytes back. The input
 * comes as `workerData`, and errors are left uncaught so that they reach the starting thread as
 * the worker's "error" event.
 */
import { createPrivateKey } from 'node:crypto'
import { parentPort, workerData } from 'node:worker_threads'
import { pbkdf } from 'bcrypt-pbkdf'
import type { Derivation } from './derivation.ts'

parentPort!.postMessage(derive(workerData as Derivation))

function derive(derivation: Derivation): Uint8Array {
  if (derivation.kind === 'pem') {
    const { text, passphrase } = derivation
    return createPrivateKey({ key: text, passphrase }).export({ type: 'pkcs8', format: 'der' })
  }
  const { salt, rounds, length } = derivation
  // The length has to count bytes, not characters: "é" can be one character but two bytes.
  const passphrase = Buffer.from(derivation.passphrase)
  const key = new Uint8Array(length)
  const status = pbkdf(passphrase, passphrase.length, salt, salt.length, key, length, rounds)
  if (status !== 0) throw new RangeError('Wrong parameters of a key derivation')
  return key
}
