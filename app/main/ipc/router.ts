/*
 * Takes the requests of windows from two wire channels, one for calls with an answer and one for
 * messages without, and passes each to the handler registered under the channel name inside it.
 * Both paths check the name, the gate, the handler and the payload before the handler runs. A call
 * always comes back as an envelope, with its result checked too, while a failed message is at most
 * logged. Handlers and the gate can be set at any time, since each dispatch looks them up anew.
 */
import type { z } from 'zod'
import {
  HELD_INVOKES,
  type InvokeChannel,
  type SendChannel,
  isInvokeChannel,
  isSendChannel,
} from '#contract/ipc/channels'
import type { IpcResult } from '#contract/ipc/envelope'
import { type InvokeInput, type InvokeResult, invokeContract } from '#contract/ipc/invoke'
import { type SendPayload, sendContract } from '#contract/ipc/messages'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { parseIfLong } from '#rpc/long-results'
import type { LoopWatch } from '../log/loop-watch.ts'
import { toIpcError } from './errors.ts'

export const IPC_INVOKE = 'velmarch:invoke'
const IPC_SEND = 'velmarch:send'
export const IPC_EVENT = 'velmarch:event'

export interface HandlerContext {
  /** The page of the window that asks; the id stays the same when the page reloads. */
  senderId: number
}
export interface GateRequest {
  kind: 'invoke' | 'send'
  channel: string
}
/** Returns an error to refuse the request. */
export type Gate = (request: GateRequest) => Error | undefined

/** The message channel of the desktop layer, as far as the router needs it. */
export interface MessageChannel<Sender extends { pageId: number }> {
  handle(channel: string, listener: (from: Sender, ...args: unknown[]) => unknown): () => void
  receive(channel: string, listener: (from: Sender, ...args: unknown[]) => void): () => void
}

type Handler = (input: unknown, context: HandlerContext) => unknown

/** Receives everything that windows ask of the main process. */
export class Router {
  readonly #logger = createLogger('ipc')
  readonly #invokes = new Map<string, Handler>()
  readonly #sends = new Map<string, Handler>()
  #gate: Gate | undefined
  #unlocked: (() => Promise<void>) | undefined

  handle<C extends InvokeChannel>(
    channel: C,
    handler: (input: InvokeInput<C>, context: HandlerContext) => InvokeResult<C> | Promise<InvokeResult<C>>,
  ): void {
    // The type parameter holds only at compile time, so the name is checked again here. A second
    // handler for the same channel replaces the first.
    if (!isInvokeChannel(channel)) throw internalError('UNKNOWN_CHANNEL', String(channel))
    this.#invokes.set(channel, handler as Handler)
  }

  onSend<C extends SendChannel>(
    channel: C,
    handler: (payload: SendPayload<C>, context: HandlerContext) => unknown,
  ): void {
    if (!isSendChannel(channel)) throw internalError('UNKNOWN_CHANNEL', String(channel))
    this.#sends.set(channel, handler as Handler)
  }

  hasHandler(channel: InvokeChannel | SendChannel): boolean {
    return this.#invokes.has(channel) || this.#sends.has(channel)
  }

  /** `unlocked` settles as soon as windows may read data, and fails if the profile closes before that. */
  setGate(gate: Gate | undefined, unlocked?: () => Promise<void>): void {
    // Both are replaced together: a call without the second argument also drops the earlier wait,
    // so held results are then returned at once.
    this.#gate = gate
    this.#unlocked = unlocked
  }

  async dispatchInvoke(channel: unknown, payload: unknown, context: HandlerContext): Promise<IpcResult> {
    try {
      if (!isInvokeChannel(channel)) throw internalError('UNKNOWN_CHANNEL', `Unknown IPC channel: ${String(channel)}`)
      // The gate comes before the lookup of the handler and the check of the payload, so a refused
      // window learns nothing about either.
      const refusal = this.#gate?.({ kind: 'invoke', channel })
      if (refusal) throw refusal
      // Read before the handler runs. If setGate is called while the handler is working, this
      // request still waits for the unlock that belonged to the gate it passed.
      const unlocked = this.#unlocked
      const handler = this.#invokes.get(channel)
      const schemas = invokeContract[channel]
      if (!handler) throw internalError('NOT_IMPLEMENTED', `${channel} has no handler`)

      const input = schemas.in.safeParse(payload)
      if (!input.success)
        throw internalError('VALIDATION', `Invalid payload for ${channel}`, { issues: issuesOf(input.error) })

      // The handler gets the parsed data, not the raw payload, so whatever the schema strips or
      // converts has already taken effect.
      const answer = await handler(input.data, context)
      // When parseIfLong returns nothing, the schema checks the answer directly in one go.
      const result = await (parseIfLong(schemas.out, answer) ?? schemas.out.safeParse(answer))
      if (!result.success) {
        // The details go to the log only. The window gets just the code and the name of the
        // channel, because the fault lies with the handler and not with its request.
        this.#logger.error('handler returned an invalid result', { channel, issues: issuesOf(result.error) })
        throw internalError('INTERNAL', `Invalid result from ${channel}`)
      }
      // The handler has already done its work here, and only the answer is held back. If the wait
      // fails, the window gets an error although the effects of the handler remain.
      if (HELD_INVOKES.has(channel)) await unlocked?.()
      // A handler without a result gives an envelope that has no value member at all, rather than
      // one set to undefined.
      return result.data === undefined ? { ok: true } : { ok: true, value: result.data }
    } catch (error) {
      return { ok: false, error: toIpcError(error) }
    }
  }

  async dispatchSend(channel: unknown, payload: unknown, context: HandlerContext): Promise<boolean> {
    if (!isSendChannel(channel)) {
      this.#logger.warn('rejected send on unknown channel', { channel: String(channel) })
      return false
    }
    const handler = this.#sends.get(channel)
    // A refusal by the gate and a missing handler both drop the message without a log entry,
    // unlike an unknown name or an invalid payload.
    if (this.#gate?.({ kind: 'send', channel }) || !handler) return false

    const input = sendContract[channel].safeParse(payload)
    if (!input.success) {
      this.#logger.warn('rejected invalid send payload', { channel, issues: input.error.issues.length })
      return false
    }
    try {
      // Awaited, so that a rejected promise of the handler also ends in the catch below and does
      // not become an unhandled rejection.
      await handler(input.data, context)
      return true
    } catch (error) {
      this.#logger.error('send handler failed', { channel, error: toIpcError(error) })
      return false
    }
  }

  attach<Sender extends { pageId: number }>(
    messages: MessageChannel<Sender>,
    isTrusted: (from: Sender) => boolean,
    watch: Pick<LoopWatch, 'track'>,
  ): () => void {
    // The wire channel is the same for every call; the name of the actual channel comes as the
    // first argument. It may be anything at this point, hence String for the name under which the
    // work is tracked.
    const stopInvokes = messages.handle(IPC_INVOKE, (from, channel, payload): Promise<IpcResult> | IpcResult =>
      isTrusted(from)
        ? watch.track(String(channel), () => this.dispatchInvoke(channel, payload, { senderId: from.pageId }))
        : { ok: false, error: { code: 'FORBIDDEN', message: 'Untrusted sender' } },
    )
    const stopSends = messages.receive(IPC_SEND, (from, channel, payload) => {
      if (isTrusted(from))
        void watch.track(String(channel), () => this.dispatchSend(channel, payload, { senderId: from.pageId }))
    })
    return () => {
      stopInvokes()
      stopSends()
    }
  }
}

/**
 * Array indexes become strings, so the path ['ids', 0] is reported as ['ids', '0'].
 */
const issuesOf = (error: z.ZodError): { path: string[]; message: string }[] =>
  error.issues.map(({ path, message }) => ({ path: path.map(String), message }))
