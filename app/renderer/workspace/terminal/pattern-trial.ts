import { createLogger } from '#core-model/logger'
import type { Trial } from './pattern-trial-worker.ts'

/**
 * Time is counted in ticks and not by the clock: while this thread is busy, it cannot notice that the worker has
 * finished.
 */
const TICK_MS = 100
/** Three seconds: on a busy machine, the worker may need one before it even starts on a harmless pattern. */
const MAX_TICKS = 30

const logger = createLogger('terminal-ui')

let worker: Worker | undefined
let lastTrial: Promise<unknown> = Promise.resolve()

/**
 * The first pattern that takes too long for these texts. A search on the window's own thread cannot be stopped, so
 * patterns are tried in a worker first.
 */
export function findRunaway(patterns: RegExp[], texts: string[]): Promise<RegExp | undefined> {
  const trial = lastTrial.then(() => runTrial({ patterns, texts }))
  lastTrial = trial
  return trial
}

function runTrial(trial: Trial): Promise<RegExp | undefined> {
  const { promise, resolve } = Promise.withResolvers<RegExp | undefined>()
  const runner = (worker ??= new Worker(new URL('./pattern-trial-worker.ts', import.meta.url), { type: 'module' }))
  let watchdog: number | undefined

  function giveUp(runaway?: RegExp): void {
    clearInterval(watchdog)
    runner.terminate()
    worker = undefined
    resolve(runaway)
  }

  runner.onmessage = ({ data: at }: MessageEvent<number>) => {
    clearInterval(watchdog)
    const pattern = trial.patterns[at]
    let ticks = 0
    if (pattern) watchdog = window.setInterval(() => ++ticks === MAX_TICKS && giveUp(pattern), TICK_MS)
    else resolve(undefined)
  }
  runner.onerror = () => {
    logger.warn('a pattern could not be tried')
    giveUp()
  }
  runner.postMessage(trial)
  return promise
}
