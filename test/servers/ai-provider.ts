import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { startHttpServer } from './http.ts'

interface Received {
  url: string
  headers: IncomingHttpHeaders
  /** Nothing for a request that only reads. */
  body?: unknown
}

/** An AI provider on loopback that speaks both forms, and keeps what it is sent. Until the running test ends. */
export async function startAiProvider() {
  const provider = {
    origin: '',
    received: [] as Received[],
    says: '',
    isCutOff: false,
    models: ['small', 'large'],
    /** In place of a proper answer; it may also never give one. */
    misbehave: undefined as ((response: ServerResponse) => unknown) | undefined,
    /** What the person's own words arrived as. */
    messages: () =>
      provider.received.flatMap(({ body }) =>
        ((body as { messages: { role: string; content: string }[] } | undefined)?.messages ?? []).flatMap(
          ({ role, content }) => (role === 'user' ? content : []),
        ),
      ),
  }
  const answerTo = (url: string) => {
    const { says, isCutOff } = provider
    if (url.startsWith('/v1/models')) return { data: provider.models.map((id) => ({ id })) }
    if (url === '/v1/messages')
      return { content: [{ type: 'text', text: says }], stop_reason: isCutOff ? 'max_tokens' : 'end_turn' }
    return { choices: [{ message: { content: says }, finish_reason: isCutOff ? 'length' : 'stop' }] }
  }
  const { origin } = await startHttpServer(async (request, response) => {
    const { url = '', headers, method } = request
    provider.received.push({ url, headers, ...(method === 'POST' && { body: await json(request) }) })
    if (provider.misbehave) provider.misbehave(response)
    else response.end(JSON.stringify(answerTo(url)))
  })
  return Object.assign(provider, { origin })
}
