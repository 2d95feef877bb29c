/*
 * These tests start a local provider server and a test container, then check which text reaches
 * the provider and which error code comes back. The first two go through the router: `ai.preview`
 * returns the redacted text and a nonce, and `ai.complete` has to hand both back. The last test
 * drives `AiPreviews` directly, with a clock that it moves by hand.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { containerForTest } from '../../../test/main/container.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { startAiProvider } from '../../../test/servers/ai-provider.ts'
import { AiPreviews } from './ai-previews.ts'

/**
 * The saved host has the password "correct horse", so a prompt with these words contains a stored
 * secret that the preview has to replace.
 */
async function start() {
  const provider = await startAiProvider()
  const { invoke, container } = await containerForTest()
  const { entities, vaults, settings } = container.app
  const { origin: baseUrl } = provider
  await settings.set({ aiEnabled: true, 'ai.provider': { kind: 'anthropic', baseUrl, model: 'small' } })
  await entities.save(hostIn(await vaults.personal(), { config: { password: 'correct horse' } }))
  return { provider, invoke, settings }
}

test('only redacted and previewed text is sent, once, and contains no stored secret', async () => {
  const { provider, invoke, settings } = await start()
  provider.says = 'sudo reboot'
  const question = { prompt: 'restart, it says correct horse' }
  const { prompt, hidden, confirm, nonce: previewNonce } = await invoke('ai.preview', question)
  expect([prompt.text, hidden, confirm]).toEqual(['restart, it says [REDACTED]', 1, true])
  const previewed = { prompt: prompt.text }
  // The request repeats the original question, because the nonce is bound to the digest of that
  // and not of the redacted text. The redacted text travels separately, in `previewed`.
  const ask = { kind: 'command', ...question, previewed, previewNonce } as const
  const answer = { text: 'sudo reboot', warning: 'Stops or restarts the machine (reboot)' }
  expect(await invoke('ai.complete', ask)).toEqual(answer)
  expect(provider.messages()).toEqual([prompt.text])

  const refused = { code: 'AI_PREVIEW_REQUIRED' }
  await expect(invoke('ai.complete', ask)).rejects.toMatchObject(refused)
  // A nonce is used up even when the request is refused, so each attempt below needs a new
  // preview. The first then changes the prompt, which gives another digest, and the second leaves
  // out the previewed text.
  const again = async () => ({ ...ask, previewNonce: (await invoke('ai.preview', question)).nonce })
  await expect(invoke('ai.complete', { ...(await again()), prompt: 'restart' })).rejects.toMatchObject(refused)
  await expect(invoke('ai.complete', { ...(await again()), previewed: undefined })).rejects.toMatchObject(refused)
  // This nonce is still unused and matches its question, so the refusal can only come from the
  // setting, which `ai.complete` reads before it takes the nonce.
  const late = await again()
  await settings.set({ aiEnabled: false })
  await expect(invoke('ai.complete', late)).rejects.toMatchObject({ code: 'AI_DISABLED' })
  // The four refused requests never reached the provider; the one it received is the first.
  expect(provider.received).toHaveLength(1)
})

test('cancelling ends a request even if the provider does not answer', async () => {
  const { provider, invoke } = await start()
  const [asked, requestId] = [Promise.withResolvers<void>(), newId()]
  provider.misbehave = () => asked.resolve()
  const { prompt, nonce: previewNonce } = await invoke('ai.preview', { prompt: 'x' })
  const request = { kind: 'ask', prompt: 'x', requestId, previewed: { prompt: prompt.text }, previewNonce } as const
  // The expectation is attached before the cancellation, so the rejection already has a handler
  // when it happens. The test then waits until the provider has the request, so that it cancels
  // one that is really in progress.
  const cancelled = expect(invoke('ai.complete', request)).rejects.toMatchObject({ code: 'AI_CANCELLED' })
  await asked.promise
  await invoke('ai.cancel', { requestId })
  await cancelled
})

test('a preview is valid for ten minutes, and until there are 32 newer ones', () => {
  let now = 0
  const previews = new AiPreviews(() => now)
  const keep = () => previews.keep({ prompt: 'x' })
  const served = (nonce: string) => previews.take(nonce, { prompt: 'x' })
  const [inTime, late, first] = [keep(), keep(), keep()]
  // The age is now exactly 600,000 ms, which is still allowed. One millisecond later it is 600,001
  // and the second nonce fails.
  now = 600_000
  expect(served(inTime)).toBe(true)
  now++
  expect(served(late)).toBe(false)
  // The clock goes back so that age can't be the reason for the refusal. Only `first` is still
  // kept: 31 new previews bring the number to 32, and the next one finds the map full and drops
  // the oldest, which is `first`.
  now = 1
  for (let count = 0; count < 32; count++) keep()
  expect(served(first)).toBe(false)
})
