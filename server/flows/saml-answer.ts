import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { SamlConfig } from '@node-saml/node-saml'
import type { Limits } from '../limits.ts'
import { Turns } from './turns.ts'

/** Reading takes milliseconds, but a forged response can keep the library busy for longer than anybody would wait. */
const LIMIT_MS = 5000
const MAX_TAGS = 1000

export interface SamlAnswer {
  issuer: string
  nameId: string
  nameIdFormat: string
  attributes: Record<string, unknown>
  /** Where the provider sent it, and in response to which request. Both are signed. */
  confirmations: { recipient?: string; inResponseTo?: string }[]
}
export interface SamlTask {
  config: SamlConfig
  answer: string
}
export type SamlResult = { said: SamlAnswer } | { error: string }

/**
 * Reads the responses of identity providers. Anybody can send one, so they are parsed in a worker, where teams and
 * addresses take turns. The worker stays, because starting it takes longer than reading.
 */
export class SamlAnswers {
  readonly #limits: Limits
  readonly #turns = new Turns()
  #worker: Promise<Worker> | undefined

  constructor(limits: Limits) {
    this.#limits = limits
  }

  /** Verifies the signature and dates of a response, and returns only its signed content. */
  async read(task: SamlTask, teamId: string, address: string): Promise<SamlAnswer> {
    const xml = Buffer.from(task.answer, 'base64').toString()
    if (xml.includes('<!DOCTYPE') || xml.split('<').length > 2 * MAX_TAGS) throw new Error('the answer is too complex')
    return this.#turns.run(teamId, address, async () => {
      this.#limits.check('forgedAnswer', address)
      const result = await this.#ask(task)
      if ('said' in result) return result.said
      this.#limits.count('forgedAnswer', address)
      throw new Error(result.error)
    })
  }

  async close(): Promise<void> {
    await (await this.#worker)?.terminate()
  }

  async #ask(task: SamlTask): Promise<SamlResult> {
    const worker = await (this.#worker ??= this.#start())
    const { promise, resolve } = Promise.withResolvers<SamlResult>()
    const fail = () => resolve({ error: 'the answer takes too long to read' })
    const timer = setTimeout(() => void worker.terminate(), LIMIT_MS)
    worker.once('message', resolve).once('exit', fail).postMessage(task)
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      worker.off('message', resolve).off('exit', fail)
    }
  }

  async #start(): Promise<Worker> {
    const worker = new Worker(new URL('./saml-worker.ts', import.meta.url))
    worker.once('exit', () => (this.#worker = undefined))
    // Its first message says that it has loaded the library.
    await once(worker, 'message')
    // "exit" follows.
    worker.on('error', () => {})
    return worker
  }
}
