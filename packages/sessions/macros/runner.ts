import type { MacroFailure, MacroView } from '#contract/ipc/views/fleet'
import { Emitter } from '#core-model/emitter'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { parseMacro } from '#core-model/snippets/macro'
import { toErrorData } from '../connect/errors.ts'
import type { SessionManager } from '../session/manager.ts'
import type { Session } from '../session/session.ts'
import { LockGate, type MacroScript, MacroSteps, MacroStop } from './run.ts'

const logger = createLogger('session-services:macros')

const STATES = { send: 'running', secret: 'running', wait: 'waiting', pause: 'pausing' } as const

export interface Macro extends MacroScript {
  name: string
  script: string
}

interface Run {
  runId: string
  name: string
  lock: LockGate
  interrupt(how: 'cancelled' | 'closed'): void
}

/** The running macros, at most one in each terminal. */
export class MacroRunner {
  #isLocked = false
  /** By session id. */
  readonly #runs = new Map<string, Run>()
  readonly #states = new Emitter<[MacroView]>(logger.warn, 'macro listener threw')

  /** The names of the running macros, by session id. */
  get running(): ReadonlyMap<string, string> {
    return new Map([...this.#runs].map(([sessionId, { name }]) => [sessionId, name]))
  }

  /** Null if a macro is already running in the terminal. `done` never rejects: the last view has the result. */
  start(sessions: SessionManager, session: Session, macro: Macro): { runId: string; done: Promise<void> } | null {
    const { id: sessionId } = session
    if (this.#runs.has(sessionId)) return null
    const runId = newId()
    const life = new AbortController()
    let view: MacroView | undefined
    const show = (next: MacroView): void => this.#states.emit((view = next))
    const lock = new LockGate(this.#isLocked, (isHeld) => {
      if (view) this.#states.emit(isHeld ? { ...view, state: 'held' } : view)
    })
    this.#runs.set(sessionId, { runId, name: macro.name, lock, interrupt: (how) => life.abort(how) })
    const unsubscribe = sessions.onState((event) => {
      // Reconnecting also ends the macro: the next stream knows nothing of what was typed before.
      if (event.sessionId === sessionId && event.state !== 'ready') life.abort('closed')
    })
    const done = this.#run(runId, session, macro, { signal: life.signal, lock, show }).then((last) => {
      unsubscribe()
      this.#runs.delete(sessionId)
      show(last)
    })
    return { runId, done }
  }

  cancel(runId: string): void {
    for (const run of this.#runs.values()) if (run.runId === runId) run.interrupt('cancelled')
  }

  /** While locked, macros wait and pause, but type nothing. */
  setLocked(isLocked: boolean): void {
    this.#isLocked = isLocked
    for (const { lock } of this.#runs.values()) lock.isLocked = isLocked
  }

  /** After the unlock, for a macro that the lock has held. */
  continue(runId: string): void {
    for (const run of this.#runs.values()) if (run.runId === runId) run.lock.continue()
  }

  cancelAll(): void {
    for (const run of this.#runs.values()) run.interrupt('cancelled')
  }

  /** Called after a crash of the core, whose sessions emit no further events. */
  closeAll(): void {
    for (const run of this.#runs.values()) run.interrupt('closed')
  }

  /** Called for each step, and at the end. */
  onState(listener: (view: MacroView) => void): () => void {
    return this.#states.on(listener)
  }

  /** Returns the last view. */
  async #run(
    runId: string,
    session: Session,
    macro: Macro,
    { signal, lock, show }: { signal: AbortSignal; lock: LockGate; show(this: void, view: MacroView): void },
  ): Promise<MacroView> {
    const { steps, problems } = parseMacro(macro.script)
    const total = steps.length
    let at = { runId, sessionId: session.id, name: macro.name, step: 0, total, line: steps[0]?.line ?? 0 }
    if (problems.length > 0) return { ...at, state: 'failed', failure: { code: 'invalid', problems } }

    const terminal = new MacroSteps(session, macro, signal, lock)
    try {
      for (const [index, step] of steps.entries()) {
        at = { ...at, step: index, line: step.line }
        show({ ...at, state: STATES[step.op], ...(step.op === 'wait' && { pattern: step.pattern }) })
        await terminal.perform(step)
      }
      return { ...at, step: total, line: 0, state: 'done' }
    } catch (error) {
      if (signal.reason === 'cancelled') return { ...at, state: 'cancelled' }
      return { ...at, state: 'failed', failure: failureOf(error, at.line, signal) }
    } finally {
      terminal.dispose()
    }
  }
}

function failureOf(error: unknown, line: number, signal: AbortSignal): MacroFailure {
  if (signal.aborted) return { code: 'closed', line }
  if (error instanceof MacroStop) return error.failure
  logger.warn('macro failed', { code: toErrorData(error).kind })
  return { code: 'internal' }
}
