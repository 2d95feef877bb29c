import { Worker } from 'node:worker_threads'
import type { SamlConfig } from '@node-saml/node-saml'
import { TaskQueue } from '#core-model/task-queue'

/** The XML is parsed in a worker: a forged response can keep the library busy for a second per few kilobytes. */
const LIMIT_MS = 20_000
const MAX_TAGS = 1000
/** One at a time: anybody can send a response, and each takes a worker with its memory. */
const reading = new TaskQueue()

export interface SamlAnswer {
  issuer: string
  nameId: string
  nameIdFormat: string
  attributes: Record<string, unknown>
  /** Where the provider sent it, and in response to which request. Both are signed. */
  confirmations: { recipient?: string; inResponseTo?: string }[]
}

/** Verifies the signature and dates of a response, and returns only its signed content. */
export async function readSamlAnswer(config: SamlConfig, answer: string): Promise<SamlAnswer> {
  const xml = Buffer.from(answer, 'base64').toString()
  if (xml.includes('<!DOCTYPE') || xml.split('<').length > 2 * MAX_TAGS) throw new Error('the answer is too complex')
  return reading.run(() => readInWorker(config, answer))
}

async function readInWorker(config: SamlConfig, answer: string): Promise<SamlAnswer> {
  const worker = new Worker(new URL('./saml-worker.ts', import.meta.url), { workerData: { config, answer } })
  const timer = setTimeout(() => void worker.terminate(), LIMIT_MS)
  try {
    return await new Promise<SamlAnswer>((resolve, reject) => {
      worker.once('message', resolve)
      worker.once('error', reject)
      worker.once('exit', () => reject(new Error('the answer takes too long to read')))
    })
  } finally {
    clearTimeout(timer)
  }
}
