/*
 * Runs AiClient against a local provider whose replies the tests script, then compares what the
 * client returns with what the provider received. `start` builds the pair with one API key and one
 * saved secret, and most tests then set `says` or `misbehave` before they ask. The account server
 * is the exception: it is a plain function in the configuration, so its requests are recorded
 * without HTTP.
 */
import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { type AddressInfo, createServer } from 'node:net'
import { expect, test } from 'vitest'
import { startAiProvider } from '../../../test/servers/ai-provider.ts'
import { AiClient, type AiClientConfig } from './client.ts'

const KEY = 'key-of-the-person'

/**
 * The returned `secrets` is the same array that the client's callback hands out, so a later push
 * changes what the next call redacts. `config` comes last and replaces these defaults.
 */
async function start(config: Partial<AiClientConfig> = {}) {
  const provider = await startAiProvider()
  const secrets = ['hunter2-of-web']
  const client = new AiClient(fetch, {
    kind: 'openai',
    baseUrl: provider.origin,
    model: 'small',
    apiKey: KEY,
    secrets: async () => secrets,
    ...config,
  })
  return { provider, client, secrets }
}

test.each([
  ['openai', '/v1/chat/completions', 'authorization', `Bearer ${KEY}`],
  ['anthropic', '/v1/messages', 'x-api-key', KEY],
] as const)('%s receives what was previewed, and no secret that is saved here', async (kind, url, header, value) => {
  const { provider, client, secrets } = await start({ kind })
  provider.says = 'It is full.'
  // Each repetition has 28 characters, so the selection has 11,200, and still 9,600 once every
  // secret has become [REDACTED]. As é takes two bytes in UTF-8, a cut at 8192 characters alone
  // would exceed the limit in bytes.
  const question = { userPrompt: `why does ${KEY} fail`, selectedText: 'login with hunter2-of-web: é'.repeat(400) }
  const { prompt, selectedText, hidden } = await client.outgoing(question)
  const previewed = { prompt: prompt.text, selectedText: selectedText!.text }
  expect(Buffer.byteLength(previewed.selectedText)).toBeLessThanOrEqual(8192)
  expect(hidden).toBe(1 + selectedText!.spans.length)

  expect(await client.complete({ kind: 'ask', ...question, previewed })).toMatchObject({ text: 'It is full.' })
  expect(provider.messages()).toEqual([`why does [REDACTED] fail\n[selected]\n${previewed.selectedText}`])
  expect(JSON.stringify(provider.received[0]!.body)).not.toMatch(/hunter2|key-of/)
  expect(provider.received[0]).toMatchObject({ url, headers: { [header]: value } })

  // The prompt contains the word `fail`, so as a secret it changes the redacted text, which then
  // differs from the preview. That comparison precedes the request, so the provider still has only
  // one.
  secrets.push('fail')
  const stale = client.complete({ kind: 'ask', ...question, previewed })
  await expect(stale).rejects.toMatchObject({ code: 'AI_PREVIEW_STALE' })
  expect(provider.received).toHaveLength(1)
})

// Thoughts are removed before the search for a fence, so `rm` is not taken for the answer. The
// snippet has no closing fence, so its block runs to the end of the text.
test.each([
  ['command', 'ls -l\n', { text: 'ls -l' }],
  ['command', '<think>\n```\nrm\n```</think>Try this:\n```sh\r\ndf -h\r\n```\nor `du`.', { text: 'df -h' }],
  ['command', '`ls -l`', { text: 'ls -l' }],
  ['command', '```ls -l```', { text: 'ls -l' }],
  ['command', 'ls \x1b[201~\u202e\0-l', { text: 'ls -l' }],
  ['command', 'sudo rm -rf /', { destructive: { level: 'danger' } }],
  [
    'snippet',
    '```bash\n# name: Disk use\n\n#!/bin/sh\n\tdu {{dir}}',
    { name: 'Disk use', text: '#!/bin/sh\n\tdu {{dir}}' },
  ],
  ['ask', 'Use ```df```.', { text: 'Use ```df```.' }],
] as const)('of the %s answer %j remains what was asked for', async (kind, says, result) => {
  const { provider, client } = await start()
  provider.says = says
  expect(await client.complete({ kind, userPrompt: 'x' })).toMatchObject(result)
})

test('an incomplete command is refused, and an incomplete explanation is marked', async () => {
  const { provider, client } = await start()
  Object.assign(provider, { says: 'rm -rf /tmp', isCutOff: true })
  for (const kind of ['command', 'snippet'] as const)
    await expect(client.complete({ kind, userPrompt: 'x' })).rejects.toMatchObject({ code: 'AI_TRUNCATED' })
  expect(await client.complete({ kind: 'ask', userPrompt: 'x' })).toMatchObject({ truncated: true })
})

const status = (code: number, body: unknown) => (response: ServerResponse) =>
  response.writeHead(code).end(JSON.stringify(body))
/**
 * Writes 1 MiB of spaces at a time, each after the last was accepted. The client stops reading
 * above 4 MiB, so data from the fifth piece ends it, and the closed connection then gives the
 * callback an error that stops the loop.
 */
const endless = (response: ServerResponse) => {
  const more = (error?: Error | null) => {
    if (!error) response.write(' '.repeat(1 << 20), more)
  }
  more()
}

// Each row has the code of a completion, the status of the connection test, and the behaviour that
// causes both. The lone `{` stalls after the headers, so the time limit must cover the body too.
// In the last row only the answer's text is empty, so the connection test succeeds.
test.each([
  ['AI_REQUEST_FAILED', 'unauthorized', status(401, { error: { message: `Incorrect API key: ${KEY}\x1b[2J` } })],
  ['AI_REQUEST_FAILED', 'failed', status(429, { message: 'x'.repeat(9000) })],
  ['AI_BAD_RESPONSE', 'not-ai', (response: ServerResponse) => response.end('<html>Log in</html>')],
  ['AI_BAD_RESPONSE', 'not-ai', endless],
  ['AI_TIMEOUT', 'timeout', () => {}],
  ['AI_TIMEOUT', 'timeout', (response: ServerResponse) => response.write('{')],
  ['AI_UNREACHABLE', 'unreachable', (response: ServerResponse) => response.destroy()],
  ['AI_EMPTY_RESPONSE', 'ok', undefined],
] as const)('%s (%s): a provider that misbehaves is told from others', async (code, tested, misbehave) => {
  const { provider, client } = await start({ timeoutMs: code === 'AI_TIMEOUT' ? 100 : 60_000 })
  provider.misbehave = misbehave
  const error = await client.complete({ kind: 'ask', userPrompt: 'x' }).catch((failure: Error) => failure)
  expect(error).toMatchObject({ code })
  const report = await client.testConnection()
  expect(report).toMatchObject({ status: tested, url: `${provider.origin}/v1/models` })
  for (const text of [(error as Error).message, report.detail ?? '']) {
    expect(text).not.toMatch(/key-of|\x1b/)
    expect(text.length).toBeLessThan(500)
  }
})

test('a redirect is not followed, so that its target receives nothing', async () => {
  const [{ provider, client }, other] = [await start(), await startAiProvider()]
  // Status 307 asks for the same method and body again, so following it would hand the prompt to
  // the second server.
  provider.misbehave = (response) => response.writeHead(307, { location: `${other.origin}/v1/messages` }).end()
  const asked = client.complete({ kind: 'ask', userPrompt: 'x' })
  await expect(asked).rejects.toMatchObject({ code: 'AI_REDIRECTED', message: expect.stringContaining(other.origin) })
  expect(await client.testConnection()).toMatchObject({ status: 'failed' })
  expect(other.received).toEqual([])
})

test('a refused connection names the likely cause', async () => {
  // Port 0 lets the system pick a free port. After the close nothing listens there, so connecting
  // fails at once with a refusal.
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await new Promise((closed) => server.close(closed))
  const { client } = await start({ baseUrl: `http://127.0.0.1:${port}`, wsl: true })
  const asked = client.complete({ kind: 'ask', userPrompt: 'x' })
  await expect(asked).rejects.toMatchObject({ code: 'AI_UNREACHABLE', message: expect.stringContaining('WSL') })
  expect(await client.testConnection()).toMatchObject({ status: 'unreachable', hint: 'wsl-loopback' })
})

test('requests to the account server have their own format, and stop when the person cancels', async () => {
  const asked: unknown[] = []
  const answers = [Promise.resolve({ text: 'df -h' }), new Promise<never>(() => {})]
  // `push` returns the new length, so the first request gets the first answer, and the second gets
  // a promise that never settles and that only the signal or the time limit can cut short.
  const server = (request: unknown) => answers[asked.push(request) - 1]!
  const { client } = await start({ kind: 'server', baseUrl: '', model: '', server })
  const question = { userPrompt: 'free space', selectedText: 'on hunter2-of-web' }
  expect(await client.complete({ kind: 'command', ...question })).toMatchObject({ text: 'df -h' })
  expect(asked).toEqual([{ kind: 'command', prompt: 'free space', context: 'on [REDACTED]' }])
  const cancelled = client.complete({ kind: 'ask', ...question, signal: AbortSignal.abort() })
  await expect(cancelled).rejects.toMatchObject({ code: 'AI_CANCELLED' })
  const { client: signedOut } = await start({ kind: 'server' })
  await expect(signedOut.complete({ kind: 'ask', ...question })).rejects.toMatchObject({ code: 'AI_NOT_CONFIGURED' })
})
