import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { keepNewest } from '../keep-newest.ts'
import type { CompletionExec } from './exec.ts'
import { ANSWER_MARK, type Probe } from './probes.ts'

/** A busy host may take long, and its late answer still helps. One that hangs only takes the place of one lookup. */
const TIMEOUT_MS = 30_000
const MAX_BYTES = 65_536
/** Each lookup uses a channel of the session's connection, and servers limit their number. */
const MAX_RUNNING = 2
/** Older requests are dropped, because the person has typed on. */
const MAX_WAITING = 4
const MAX_ANSWERS = 64
const SHORT_MS = 10_000
/** Each of these answers takes a command on the host. */
const PASSING_MS = 1000

const logger = createLogger('completion')

interface Answer {
  /** Null if the lookup failed. That is kept only for a short time, so that it is not repeated with each key. */
  value: unknown
  until: number
}

interface Run {
  start(): Promise<void>
  drop(): void
}

/** Runs lookups on the host, a few at a time, and shares those with the same key. */
export class Lookups {
  readonly #openExec: () => Promise<CompletionExec | null>
  readonly #clock: () => number
  readonly #life = new AbortController()
  readonly #lasting = new Map<string, Answer>()
  #short = new Map<string, Answer>()
  /** The lookups in progress or waiting, by key. */
  #asked = new Map<string, Promise<void>>()
  readonly #waiting: Run[] = []
  #running = 0
  #exec: Promise<CompletionExec | null> | undefined

  /**
   * `openExec` is called for the first lookup. It returns null if none are possible, and is then called again: the host may
   * only have been too busy to say whether it has a shell.
   */
  constructor(openExec: () => Promise<CompletionExec | null>, clock: () => number) {
    this.#openExec = openExec
    this.#clock = clock
  }

  /** The cached answer; undefined if there is none. */
  known<Value>({ key }: Probe<Value>): Value | null | undefined {
    const answer = this.#lasting.get(key) ?? this.#short.get(key)
    // Probes with the same key have answers of the same type.
    return answer && answer.until > this.#clock() ? (answer.value as Value | null) : undefined
  }

  /** Resolves when there is an answer, or when the lookup was dropped. Never rejects. */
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

  /** Called after a command ran, which may have changed anything. Lookups in progress are outdated too. */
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
    const short = this.#short
    const value = await this.#askHost(probe).catch((error: unknown) => {
      // Log no details: the key can contain typed text.
      if (!this.#life.signal.aborted) logger.debug('a lookup failed', { error: messageOf(error) })
      return null
    })
    const isLasting = probe.isLasting && value !== null
    const answers = isLasting ? this.#lasting : short
    const keptMs = value !== null && probe.isPassing?.(value) ? PASSING_MS : SHORT_MS
    answers.set(probe.key, { value, until: isLasting ? Infinity : this.#clock() + keptMs })
    keepNewest(answers, MAX_ANSWERS)
  }

  async #askHost<Value>({ script, read, maxBytes = MAX_BYTES }: Probe<Value>): Promise<Value | null> {
    const { signal } = this.#life
    const exec = await (this.#exec ??= this.#openExec())
    if (!exec) this.#exec = undefined
    if (!exec || signal.aborted) return null
    const options = { timeoutMs: TIMEOUT_MS, maxBytes, signal }
    const { stdout, exitCode, truncated } = await exec.runScript(inSilence(script), options)
    const start = stdout.indexOf(ANSWER_MARK)
    // A script that was killed or has failed has printed only part of its answer.
    if (start < 0 || exitCode !== 0) return null
    const end = truncated ? stdout.lastIndexOf('\n') + 1 : stdout.length
    return read(stdout.slice(start + ANSWER_MARK.length, end), truncated)
  }
}

/** Keeps programs from reading the rest of the script as their input, and drops their error messages. */
const inSilence = (script: string): string => `{ printf ${ANSWER_MARK}\n${script}\n} </dev/null 2>/dev/null\n`
