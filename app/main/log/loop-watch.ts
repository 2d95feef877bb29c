import type { LogSink } from '#core-model/logger'

/** Three frames: from here on, typing feels slow. */
export const LOOP_DELAY_MS = 50
/**
 * After one of these, the loop counts its wait as work, so only its processor time is certain. The application handles
 * those that would end it.
 */
const INTERRUPTS = ['SIGCHLD', 'SIGINT', 'SIGTERM', 'SIGHUP']
/** Repeated delays are logged at most this often, since writing the log blocks the loop as well. */
const QUIET_MS = 10_000

/** Logs when the event loop was blocked, and the named tasks that were running then. */
export class LoopWatch {
  readonly #log: LogSink
  /** How many tasks of each name are running; 0 for those that ended in this turn. */
  readonly #work = new Map<string, number>()
  #last = { causes: '', at: -Infinity }

  /** `log` should write only to the file: on the console of a start, these lines would be noise. */
  constructor(log: LogSink) {
    this.#log = log
  }

  /** Returns the function that ends the watch. */
  start(): () => void {
    let before = performance.eventLoopUtilization().active
    let cpuBefore = cpuMs()
    let wasInterrupted = false
    const interrupt = () => (wasInterrupted = true)
    const afterTurn = () => {
      // Counts only the time that the loop was busy, not waiting or sleep of the machine.
      const { active } = performance.eventLoopUtilization()
      const cpu = cpuMs()
      this.#endTurn(wasInterrupted ? Math.min(active - before, cpu - cpuBefore) : active - before, cpu - cpuBefore)
      before = active
      cpuBefore = cpu
      wasInterrupted = false
      next = setImmediate(afterTurn).unref()
    }
    // An unreferenced immediate runs once in every turn but never causes one, so an idle process stays idle.
    let next = setImmediate(afterTurn).unref()
    for (const signal of INTERRUPTS) process.on(signal, interrupt)
    return () => {
      clearImmediate(next)
      for (const signal of INTERRUPTS) process.off(signal, interrupt)
    }
  }

  async track<Result>(cause: string, work: () => Result): Promise<Awaited<Result>> {
    this.#work.set(cause, (this.#work.get(cause) ?? 0) + 1)
    try {
      return await work()
    } finally {
      this.#work.set(cause, this.#work.get(cause)! - 1)
    }
  }

  /** If the processor time is much shorter, other programs had the processor, or the disk was slow. */
  #endTurn(busyMs: number, cpu: number): void {
    if (busyMs > LOOP_DELAY_MS) {
      const causes = [...this.#work.keys()].join(', ') || 'no request: a timer, or a message of the core'
      const at = performance.now()
      if (causes !== this.#last.causes || at - this.#last.at > QUIET_MS) {
        const attrs = { ms: Math.round(busyMs), processorMs: Math.round(cpu), causes }
        this.#log({ ts: Date.now(), level: 'warn', name: 'main', msg: 'the event loop was held up', attrs })
        this.#last = { causes, at }
      }
    }
    for (const [cause, count] of this.#work) if (count === 0) this.#work.delete(cause)
  }
}

/** The processor time of this thread. */
function cpuMs(): number {
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1000
}
