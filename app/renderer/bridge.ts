/*
 * Gives the page typed calls to the main process over the untyped bridge object in the global
 * velmarch. Requests, one-way messages and subscriptions look the bridge up at the time of the
 * call, so this module can be imported without one, but each call then fails with NO_BRIDGE.
 */
import type { EventChannel, InvokeChannel, SendChannel } from '#contract/ipc/channels'
import type { IpcResult } from '#contract/ipc/envelope'
import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import type { EventPayload, SendPayload } from '#contract/ipc/messages'
import { internalError, VelmarchError } from '#core-model/errors'
import { errorText } from './format/connect.ts'

interface Bridge {
  invoke(channel: string, input?: unknown): Promise<IpcResult>
  send(channel: string, payload: unknown): void
  /**
   * Because the payload is typed never, a listener for a payload of any type fits.
   */
  on(event: string, listener: (payload: never) => void): () => void
  readonly platform: string
  pathForFile(file: File): string
}

export function bridge(): Bridge {
  const { velmarch } = globalThis as { velmarch?: Bridge }
  if (!velmarch) throw internalError('NO_BRIDGE', 'window.velmarch is not available')
  return velmarch
}

/** Rejects with the code and details from the main process, and with a message in the person's language. */
export async function invoke<C extends InvokeChannel>(
  channel: C,
  ...input: InvokePayload<C> extends void ? [] : [InvokePayload<C>]
): Promise<InvokeAnswer<C>> {
  const answer = await bridge().invoke(channel, ...input)
  // A failure arrives as an ordinary answer with ok set to false, and becomes an exception only
  // here.
  if (!answer.ok) {
    const { code, details } = answer.error
    throw VelmarchError.from({ code, message: errorText(answer.error), details })
  }
  // The type is only asserted; the value is not checked here.
  return answer.value as InvokeAnswer<C>
}

/** Messages that the main process drops, as it does while locked, are lost. */
export function send<C extends SendChannel>(channel: C, payload: SendPayload<C>): void {
  bridge().send(channel, payload)
}

export function on<E extends EventChannel>(event: E, listener: (payload: EventPayload<E>) => void): () => void {
  return bridge().on(event, listener)
}

export const platform = (): string => bridge().platform
export const pathForFile = (file: File): string => bridge().pathForFile(file)
