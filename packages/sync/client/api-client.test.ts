import { expect, test } from 'vitest'
import { z } from 'zod'
import { httpRoutes } from '#contract/api/routes'
import { findRoute } from '../../../test/servers/api-routes.ts'
import { sampleOf } from '../../../test/servers/api-samples.ts'
import { startHttpServer } from '../../../test/servers/http.ts'
import { createApiClient } from './api-client.ts'

const sample = (schema: unknown) => (schema instanceof z.ZodType ? sampleOf(schema) : undefined)

interface Asked {
  method: string
  path: string
  query: Record<string, string>
  headers: Record<string, unknown>
  body: unknown
}

/** Answers every request as the test says, and records it. */
async function startServer(answer: (asked: Asked) => { status?: number; text: string }) {
  const asked: Asked[] = []
  const server = await startHttpServer(async (request, response) => {
    const url = new URL(request.url!, 'http://localhost')
    const text = Buffer.concat(await request.toArray()).toString()
    const last: Asked = {
      method: request.method!,
      path: url.pathname,
      query: Object.fromEntries(url.searchParams),
      headers: request.headers,
      body: text && JSON.parse(text),
    }
    asked.push(last)
    const { status = 200, text: body } = answer(last)
    response.writeHead(status).end(body)
  })
  return { ...server, asked }
}

test("every route requests its path, and returns the server's response", async () => {
  const server = await startServer((asked) => ({
    text: JSON.stringify(sample(findRoute(asked.method, asked.path)?.[1].response)),
  }))
  const client = createApiClient({ baseUrl: `${server.origin}/ignored?a=b`, getToken: () => 'token', client: 'me/1' })

  for (const [id, route] of httpRoutes) {
    const input = { params: sample(route.params), query: sample(route.query), body: sample(route.body) }
    expect(await Reflect.apply(client[id], client, [input]), id).toEqual(sample(route.response))

    const asked = server.asked.at(-1)!
    expect(findRoute(asked.method, asked.path)?.[0]).toBe(id)
    expect(asked.headers).toMatchObject({ 'x-velmarch-client': 'me/1' })
    expect(asked.headers['authorization'], id).toBe(route.auth === 'user' ? 'Bearer token' : undefined)
    expect(asked.body, id).toEqual(input.body ?? '')
    // Query values are sent as text, and must parse to the original values.
    if (route.query) expect(route.query.parse(asked.query), id).toEqual(input.query)
  }
})

test('an error of the server keeps its code, status and details', async () => {
  const answers = [
    { status: 410, text: JSON.stringify({ code: 'CURSOR_EXPIRED', message: 'Old', details: { vaultIds: ['v'] } }) },
    { status: 502, text: '<html>Bad gateway</html>' },
    { status: 200, text: '{"token":"t"}' },
    { status: 200, text: '' },
  ]
  const server = await startServer(() => answers.shift()!)
  const client = createApiClient({ baseUrl: server.origin })
  await expect(client['account.get']()).rejects.toMatchObject({
    code: 'CURSOR_EXPIRED',
    message: 'Old',
    details: { status: 410, details: { vaultIds: ['v'] } },
  })
  for (let left = answers.length; left > 0; left--)
    await expect(client['account.get']()).rejects.toMatchObject({ code: 'SYNC_ERROR' })
})

test('only a missing answer counts as a lost connection', async () => {
  const client = createApiClient({ baseUrl: 'http://127.0.0.1:1' })
  await expect(client['account.get']()).rejects.toMatchObject({ code: 'NETWORK' })
  // Refused before anything is sent.
  await expect(client['auth.prelogin']({ body: { email: 'nobody' } })).rejects.toMatchObject({ code: 'SYNC_ERROR' })
})

test('nothing is sent to a server without encryption, not even after a redirect', async () => {
  const insecure = createApiClient({
    baseUrl: 'http://sync.example.com',
    fetch: () => Promise.reject(new Error('sent')),
  })
  await expect(insecure['account.get']()).rejects.toMatchObject({
    code: 'VALIDATION',
    details: { serverUrl: 'http://sync.example.com' },
  })

  const other = await startServer(() => ({ text: '{}' }))
  const server = await startHttpServer((_, response) => response.writeHead(307, { location: other.origin }).end())
  const client = createApiClient({ baseUrl: server.origin })
  await expect(client['auth.logout']({ body: {} })).rejects.toMatchObject({ code: 'SYNC_ERROR' })
  expect(other.asked).toEqual([])
})
