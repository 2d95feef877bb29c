import { expect, test } from 'vitest'
import { AI_INSTRUCTIONS } from '#core-model/ai/instructions'
import { signUp, startAccountServer } from '../../test/servers/account-server.ts'
import { startAiProvider } from '../../test/servers/ai-provider.ts'

test('a question goes to the model with our instructions', async () => {
  const provider = await startAiProvider()
  // The cut-off answer has to come back as `truncated: true`.
  Object.assign(provider, { says: 'df -h', isCutOff: true })
  const ai = { url: `${provider.origin}/v1/chat/completions`, key: 'k', model: 'small' }
  const { api } = await signUp(await startAccountServer({ ai }), 'ada')
  // There is no `shell` here, so the expected message has no line for it.
  const body = { kind: 'command', prompt: 'free space?', context: 'sda1', os: 'linux' } as const
  expect(await api['ai.complete']({ body })).toEqual({ text: 'df -h', truncated: true })
  expect(provider.received).toMatchObject([
    {
      headers: { authorization: 'Bearer k' },
      body: {
        model: 'small',
        messages: [
          { role: 'system', content: AI_INSTRUCTIONS.command },
          { role: 'user', content: 'Operating system: linux\n\nfree space?\n\n[selected]\nsda1' },
        ],
      },
    },
  ])
  // A status of 500 has to reach the client as a refusal, without the provider's details.
  provider.misbehave = (response) => response.writeHead(500).end()
  await expect(api['ai.complete']({ body })).rejects.toMatchObject({ code: 'AI_REQUEST_FAILED' })
})
