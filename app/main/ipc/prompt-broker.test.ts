/*
 * Checks how the broker's questions begin and end, with the clock under the tests' control. The
 * start helper builds a broker whose two callbacks record sent messages and withdrawn ids in
 * arrays, so a test can ask, act on the broker, then compare both lists with the settled promise.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PromptRequestMessage } from '#core-model/connect/prompts'
import { PROMPT_TIMEOUT_MS, PromptBroker } from './prompt-broker.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function start() {
  const sent: PromptRequestMessage[] = []
  const withdrawn: string[] = []
  // An object, so that a test can flip the flag after the broker has received its closure.
  const world = { isLocked: false }
  const broker = new PromptBroker(
    (message) => sent.push(message),
    (promptId) => withdrawn.push(promptId),
    () => world.isLocked,
  )
  return {
    broker,
    world,
    sent,
    withdrawn,
    ask: (progressId?: string, signal?: AbortSignal) =>
      broker.request('passphrase', { keyRef: 'key', attempt: 1, progressId }, signal),
  }
}

test('the first valid answer settles a question, which keeps its id when it is sent again', async () => {
  const { broker, sent, withdrawn, ask } = start()
  const answer = ask()
  broker.resendPending()
  const { promptId } = sent[0]!
  expect(sent).toEqual([sent[0], sent[0]])
  // The calls run in order: an answer of the wrong kind is refused and leaves the question open,
  // the second settles it, and the third comes too late.
  expect([
    broker.respond({ promptId, kind: 'auth', response: { cancel: true } }),
    broker.respond({ promptId, kind: 'passphrase', response: { passphrase: 'first' } }),
    broker.respond({ promptId, kind: 'passphrase', response: { passphrase: 'second' } }),
  ]).toEqual([false, true, false])
  expect(await answer).toEqual({ passphrase: 'first' })
  expect([withdrawn, vi.getTimerCount()]).toEqual([[promptId], 0])
})

test('a question ends with its connection, at its timeout, or when all are cancelled', async () => {
  const { broker, sent, withdrawn, ask } = start()
  // allSettled handles the rejections from the start, so none is reported as unhandled before the
  // await below.
  const early = Promise.allSettled([ask('one'), ask('two')])
  broker.cancelFor('one')
  // Only 'two' is still open to time out here.
  vi.advanceTimersByTime(PROMPT_TIMEOUT_MS)
  const late = Promise.allSettled([ask()])
  broker.cancelAll('over')
  expect([...(await early), ...(await late)]).toMatchObject([
    { reason: { code: 'PROMPT_CANCELLED', message: 'the connection was cancelled' } },
    { reason: { code: 'PROMPT_TIMEOUT', details: { kind: 'passphrase' } } },
    { reason: { code: 'PROMPT_CANCELLED', message: 'over' } },
  ])
  expect(withdrawn).toEqual(sent.map(({ promptId }) => promptId))
  await expect(ask(undefined, AbortSignal.abort())).rejects.toMatchObject({ code: 'PROMPT_CANCELLED' })
  // Still three: the question with an already aborted signal was never sent.
  expect(sent).toHaveLength(3)
  expect([broker.openPrompts(), vi.getTimerCount()]).toEqual([[], 0])
})

test('the time for an answer starts when the question can be seen', async () => {
  const { broker, world, withdrawn, ask } = start()
  world.isLocked = true
  const answer = ask()
  vi.advanceTimersByTime(3 * PROMPT_TIMEOUT_MS)
  world.isLocked = false
  broker.resendPending()
  // One millisecond short of the full time, counted from the resend and not from the question.
  vi.advanceTimersByTime(PROMPT_TIMEOUT_MS - 1)
  expect(withdrawn).toEqual([])
  vi.advanceTimersByTime(1)
  await expect(answer).rejects.toMatchObject({ code: 'PROMPT_TIMEOUT' })
})
