import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { keepNewest } from '../keep-newest.ts'
import type { CompletionExec } from './exec.ts'
import { ANSWER_MARK, type Probe } from './probes.ts'

const TIMEOUT_MS = 4000
const MAX_BYTES = 65_536
/** Each takes a channel of the session's connection, which the server counts. */
const MAX_RUNNING = 2
/** Older ones were for letters that have been typed past. */
const MAX_WAITING = 4
const MAX_ANSWERS = 64
const SHORT_MS = 10_000

const logger = createLogger('completion')

interface Answer {
  /** Null for none: a question that fails is not repeated at each key either. */
  value: unknown
  until: number
}

interface Run {
  start(): Promise<void>
  drop(): void
}

/** Asks the host, few questions at a time and none twice. */
export class Lookups {
  readonly #openExec: () => Promise<CompletionExec | null>
  readonly #clock: () => number
  readonly #life = new AbortController()
  readonly #lasting = new Map<string, Answer>()
  #short = new Map<string, Answer>()
  /** By key, each under way or waiting. */
  #asked = new Map<string, Promise<void>>()
  readonly #waiting: Run[] = []
  #running = 0
  #exec: Promise<CompletionExec | null> | undefined

  /** `openExec` is called at the first question. It gives null where nothing may be asked. */
  constructor(openExec: () => Promise<CompletionExec | null>, clock: () => number) {
    this.#openExec = openExec
    this.#clock = clock
  }

  /** What the host has said; undefined when that is not known now. */
  known<Value>({ key, isLasting }: Probe<Value>): Value | null | undefined {
    const answer = (isLasting ? this.#lasting : this.#short).get(key)
    // Questions with the same key have the same kind of answer.
    return answer && answer.until > this.#clock() ? (answer.value as Value | null) : undefined
  }

  /** Ends when there is an answer, or when nobody waits for it any more. Never fails. */
  ask<Value>(probe: Probe<Value>): Promise<void> {
    const asked = this.#asked
    const same = asked.get(probe.key)
    if (same) return same
    const { promise, resolve } = Promise.withResolvers<void>()
    const end = (): void => {
      asked.delete(probe.key)
      resolve()
    }
    asked.set(probe.key, promise)
    this.#waiting.push({ start: () => this.#run(probe).finally(end), drop: end })
    if (this.#waiting.length > MAX_WAITING) this.#waiting.shift()!.drop()
    this.#startNext()
    return promise
  }

  /** A command ran, and may have changed anything. What is under way is still from before it. */
  forgetShort(): void {
    this.#short = new Map()
    this.#asked = new Map()
  }

  dispose(): void {
    this.#life.abort()
    for (const run of this.#waiting.splice(0)) run.drop()
  }

  #startNext(): void {
    while (this.#running < MAX_RUNNING && this.#waiting.length > 0) {
      this.#running++
      void this.#waiting
        .shift()!
        .start()
        .then(() => {
          this.#running--
          this.#startNext()
        })
    }
  }

  async #run<Value>(probe: Probe<Value>): Promise<void> {
    const answers = probe.isLasting ? this.#lasting : this.#short
    const value = await this.#askHost(probe).catch((error: unknown) => {
      // The key can hold what was typed.
      if (!this.#life.signal.aborted) logger.debug('a lookup failed', { error: messageOf(error) })
      return null
    })
    answers.set(probe.key, { value, until: probe.isLasting ? Infinity : this.#clock() + SHORT_MS })
    keepNewest(answers, MAX_ANSWERS)
  }

  async #askHost<Value>({ script, read, maxBytes = MAX_BYTES }: Probe<Value>): Promise<Value | null> {
    const { signal } = this.#life
    const exec = await (this.#exec ??= this.#openExec())
    if (!exec || signal.aborted) return null
    const options = { timeoutMs: TIMEOUT_MS, maxBytes, signal }
    const { stdout, exitCode, truncated } = await exec.runScript(inSilence(script), options)
    const start = stdout.indexOf(ANSWER_MARK)
    // One that was ended has said only a part, and nobody knows which.
    if (start < 0 || exitCode === null) return null
    const end = truncated ? stdout.lastIndexOf('\n') + 1 : stdout.length
    return read(stdout.slice(start + ANSWER_MARK.length, end), truncated)
  }
}

/** No program in it can read the rest of the script or complain into the answer. */
const inSilence = (script: string): string => `{ printf ${ANSWER_MARK}\n${script}\n} </dev/null 2>/dev/null\n`
