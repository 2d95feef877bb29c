import { expect, test } from 'vitest'
import { signUp, startAccountServer } from '../../test/servers/account-server.ts'
import { startHttpServer } from '../../test/servers/http.ts'
import { INSTRUCTIONS } from './instructions.ts'

test('a question goes to the model with our instructions', async () => {
  const asked: { headers: { authorization?: string }; body: { messages: { content: string }[] } }[] = []
  let status = 200
  const { origin } = await startHttpServer(async (request, response) => {
    asked.push({ headers: request.headers, body: JSON.parse(Buffer.concat(await request.toArray()).toString()) })
    const choices = [{ message: { content: 'df -h' }, finish_reason: 'length' }]
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify({ choices }))
  })
  const server = await startAccountServer({ ai: { url: `${origin}/v1/chat/completions`, key: 'k', model: 'm' } })
  const { api } = await signUp(server, 'ada')
  const body = { kind: 'command', prompt: 'free space?', context: 'sda1', os: 'linux' } as const
  expect(await api['ai.complete']({ body })).toEqual({ text: 'df -h', truncated: true })
  const [{ headers, body: sent }] = asked as [(typeof asked)[0]]
  expect(headers.authorization).toBe('Bearer k')
  expect(sent.messages.map(({ content }) => content)).toEqual([
    INSTRUCTIONS.command,
    'Operating system: linux\n\nfree space?\n\n[selected]\nsda1',
  ])
  status = 500
  await expect(api['ai.complete']({ body })).rejects.toMatchObject({ code: 'AI_REQUEST_FAILED' })
})
