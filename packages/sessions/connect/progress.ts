import type { ConnectError, ConnectProgress, ConnectWait } from '#core-model/connect/connect-progress'
import { faultOf } from '#core-model/connect/connect-fault'
import { type ConnectEvent, reduceConnect } from '#core-model/connect/connect-reducer'
import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import { isPasswordPrompt } from '#core-model/connect/password-prompt'
import type { PromptKind, PromptPayload } from '#core-model/connect/prompts'
import type { RpcErrorData } from '#rpc/types'
import { causeOf } from './errors.ts'

export const MAX_TRACKED = 256

type Unstamped<Event> = Event extends unknown ? Omit<Event, 'at' | 'id'> : never
/** An event without the time and id, which the tracker adds. */
export type ProgressEvent = Unstamped<ConnectEvent>

/** The progress of each connect, by the id of its session or file pane. */
export class ConnectTracker {
  readonly #clock: () => number
  /** Ordered by their last change, oldest first. */
  readonly #tracked = new Map<string, ConnectProgress>()
  readonly #listeners = new Emitter<[id: string, progress: ConnectProgress | null]>(
    createLogger('session-services:session').warn,
    'progress listener threw',
  )

  constructor(clock: () => number) {
    this.#clock = clock
  }

  apply(id: string, event: ProgressEvent): void {
    const previous = this.#tracked.get(id)
    const at = this.#clock()
    const next = reduceConnect(previous, event.type === 'begin' ? { ...event, at, id } : { ...event, at })
    if (!next || next === previous) return
    this.#tracked.delete(id)
    this.#tracked.set(id, next)
    if (this.#tracked.size > MAX_TRACKED) {
      const settled = this.#tracked.values().find(({ phase }) => phase !== 'connecting' && phase !== 'retrying')
      if (settled) this.#tracked.delete(settled.id)
    }
    this.#listeners.emit(id, next)
  }

  forget(id: string): void {
    if (this.#tracked.delete(id)) this.#listeners.emit(id, null)
  }

  get(id: string): ConnectProgress | undefined {
    return this.#tracked.get(id)
  }

  list(): ConnectProgress[] {
    return [...this.#tracked.values()]
  }

  onChange(listener: (id: string, progress: ConnectProgress | null) => void): () => void {
    return this.#listeners.on(listener)
  }
}

/** The kind describes the error of the hop. The message is the outer one, which names the hop. */
export function connectErrorOf(error: RpcErrorData): ConnectError {
  const { kind, code, details } = causeOf(error) ?? error
  const hop = error.details?.['hop'] ?? details?.['hop']
  const isHop = typeof hop === 'number' && Number.isInteger(hop) && hop >= 0
  const fault = faultOf(error)
  return { kind, code, message: error.message, ...(isHop && { hop }), ...(fault && { fault }) }
}

/** What a connect is waiting for while this question is open. */
export function waitOfPrompt(kind: PromptKind, payload: PromptPayload<PromptKind>): ConnectWait | undefined {
  if (kind === 'hostkey-new') return 'hostkey'
  if (kind === 'hostkey-changed' || kind === 'passphrase') return kind
  if (!('prompts' in payload)) return undefined
  if (payload.kind === 'security-key-pin') return 'pin'
  if (payload.username === '') return 'username'
  return isPasswordPrompt(payload) ? 'password' : 'code'
}
