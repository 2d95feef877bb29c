import { expect, onTestFinished } from 'vitest'
import type { EventChannel, InvokeChannel, SendChannel } from '#contract/ipc/channels'
import type { Schema } from '#contract/ipc/conventions'
import type { IpcResult } from '#contract/ipc/envelope'
import { type InvokeInput, type InvokeResult, invokeContract } from '#contract/ipc/invoke'
import { type EventPayload, type SendPayload, eventContract, sendContract } from '#contract/ipc/messages'
import { EntityInput, EntityView } from '#contract/ipc/views/entities'
import { internalError, isVelmarchError } from '#core-model/errors'
import { mergeContent } from '#core-model/records/merge-fields'

/** The answers of the main process. A handler can throw a `VelmarchError`; a request without a handler fails. */
export type Answers = {
  [C in InvokeChannel]?: (input: InvokeInput<C>) => InvokeResult<C> | Promise<InvokeResult<C>>
}

export interface FakeBridge {
  /** Can be changed during the test. */
  answers: Answers
  emit<E extends EventChannel>(event: E, payload: EventPayload<E>): void
  /** The inputs of all requests on a channel so far. */
  asked<C extends InvokeChannel>(channel: C): InvokeInput<C>[]
  sent<C extends SendChannel>(channel: C): SendPayload<C>[]
}

/** As in the main process, an edit keeps what has changed in the record since it was opened. */
async function merged(answers: Answers, input: InvokeInput<'entities.save'>): Promise<unknown> {
  const { entity, opened } = input
  const answer = opened && (await answers['entities.get']?.({ id: entity.id }))
  if (answer === null) throw internalError('NOT_FOUND', 'This item no longer exists.')
  if (!opened || !answer) return { entity }
  const newest = EntityView.parse(answer)
  const whole = Object.assign({}, newest, mergeContent(opened, newest, entity).merged)
  return { entity: EntityInput.parse(whole) }
}

/**
 * Simulates the main process until the test ends. All messages in both directions are checked against the channel's
 * real schema, and a mismatch fails the test even where the window ignores errors.
 */
export function installFakeBridge(answers: Answers = {}, platform = 'linux'): FakeBridge {
  const listeners = new Set<{ event: string; listener: (payload: unknown) => void }>()
  const received: { channel: string; payload: unknown }[] = []
  const misfits: string[] = []

  function check(what: string, schema: Schema, value: unknown): unknown {
    const parsed = schema.safeParse(structuredClone(value))
    if (parsed.success) return parsed.data
    misfits.push(`${what}: ${parsed.error.message}`)
    throw internalError('VALIDATION', `Invalid payload for ${what}`)
  }

  const velmarch = {
    platform,
    pathForFile: (file: File) => `/dropped/${file.name}`,
    async invoke(channel: InvokeChannel, input?: unknown): Promise<IpcResult> {
      try {
        let payload = check(channel, invokeContract[channel].in, input)
        if (channel === 'entities.save') payload = await merged(answers, payload as InvokeInput<'entities.save'>)
        received.push({ channel, payload })
        const answer = answers[channel] as ((input: unknown) => unknown) | undefined
        if (!answer) throw internalError('NOT_IMPLEMENTED', `No answer for ${channel}`)
        return {
          ok: true,
          value: check(`the answer of ${channel}`, invokeContract[channel].out, await answer(payload)),
        }
      } catch (error) {
        if (!isVelmarchError(error)) throw error
        return { ok: false, error: { code: error.code, message: error.message, details: error.details } }
      }
    },
    send(channel: SendChannel, payload: unknown): void {
      received.push({ channel, payload: check(channel, sendContract[channel], payload) })
    },
    on(event: string, listener: (payload: unknown) => void): () => void {
      const entry = { event, listener }
      listeners.add(entry)
      return () => listeners.delete(entry)
    },
  }
  // Stays until the next one replaces it: components of the test are unmounted later, and may still use it.
  Object.assign(globalThis, { velmarch })
  onTestFinished(() => expect(misfits).toEqual([]))

  const payloadsOf = <Payload>(name: string) =>
    received.filter(({ channel }) => channel === name).map(({ payload }) => payload as Payload)
  return {
    answers,
    emit(name, payload) {
      check(name, eventContract[name], payload)
      for (const { event, listener } of Array.from(listeners)) if (event === name) listener(structuredClone(payload))
    },
    asked: payloadsOf,
    sent: payloadsOf,
  }
}
