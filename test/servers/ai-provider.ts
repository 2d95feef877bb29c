import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { startHttpServer } from './http.ts'

interface Received {
  url: string
  headers: IncomingHttpHeaders
  /** Undefined for a GET request. */
  body?: unknown
}

/** A local AI provider that supports both APIs, and records the requests. Stopped after the test. */
export async function startAiProvider() {
  const provider = {
    origin: '',
    received: [] as Received[],
    says: '',
    isCutOff: false,
    models: ['small', 'large'],
    /** Replaces the normal answer; it may also never answer. */
    misbehave: undefined as ((response: ServerResponse) => unknown) | undefined,
    /** The person's own messages as received. */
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
