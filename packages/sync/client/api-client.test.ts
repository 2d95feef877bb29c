/*
 * Tests the API client against real local servers, and with a replaced fetch where nothing may
 * leave the process. A recording server keeps what it was asked, so the tests can check both the
 * request that was sent and the result or error that the caller gets. The cases cover the routes,
 * errors from the server, answers from something else, unencrypted addresses, redirects and
 * oversized nesting.
 */
import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { z } from 'zod'
import { httpRoutes } from '#contract/api/routes'
import { findRoute } from '../../../test/servers/api-routes.ts'
import { sampleOf } from '../../../test/servers/api-samples.ts'
import { selfSigned } from '../../../test/servers/certificate.ts'
import { startHttpServer } from '../../../test/servers/http.ts'
import { freePort } from '../../../test/servers/servers.ts'
import { createApiClient } from './api-client.ts'

/**
 * Routes without params, query or body have no schema there, and undefined then leaves that part
 * out of the input.
 */
const sample = (schema: unknown) => (schema instanceof z.ZodType ? sampleOf(schema) : undefined)

/**
 * What the server saw of one request, after the URL and the JSON body have been parsed.
 */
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
    // The request carries only a path and a query. The base is there because URL needs an absolute
    // address, and it is not used further.
    const url = new URL(request.url!, 'http://localhost')
    const text = Buffer.concat(await request.toArray()).toString()
    const last: Asked = {
      method: request.method!,
      path: url.pathname,
      query: Object.fromEntries(url.searchParams),
      headers: request.headers,
      body: text && JSON.parse(text),
    }
    // Recorded before the answer is made, so a request is kept even if the answer function throws.
    asked.push(last)
    const { status = 200, text: body } = answer(last)
    response.writeHead(status).end(body)
  })
  // The array is shared and not copied, so tests see requests that arrive after the server has
  // started.
  return { ...server, asked }
}

test("every route requests its path, and returns the server's response", async () => {
  // The response is chosen by the path that arrived, so a client that asks for the wrong route
  // gets the wrong sample.
  const server = await startServer((asked) => ({
    text: JSON.stringify(sample(findRoute(asked.method, asked.path)?.[1].response)),
  }))
  // The base address has a path and a query on purpose: the client must drop both, or findRoute
  // would not recognize the requests.
  const client = createApiClient({ baseUrl: `${server.origin}/ignored?a=b`, getToken: () => 'token', client: 'me/1' })

  // Walks the route table itself, so a route added to the contract is tested without a change
  // here.
  for (const [id, route] of httpRoutes) {
    const input = { params: sample(route.params), query: sample(route.query), body: sample(route.body) }
    expect(await Reflect.apply(client[id], client, [input]), id).toEqual(sample(route.response))

    const asked = server.asked.at(-1)!
    // Shows that the path leads back to the same route, and not to another one whose pattern also
    // fits.
    expect(findRoute(asked.method, asked.path)?.[0]).toBe(id)
    expect(asked.headers).toMatchObject({ 'x-velmarch-client': 'me/1' })
    // The client has a token throughout, so undefined proves that it holds the token back on
    // routes that need no user.
    expect(asked.headers['authorization'], id).toBe(route.auth === 'user' ? 'Bearer token' : undefined)
    expect(asked.body, id).toEqual(input.body ?? '')
    // Query values are sent as text, and must parse to the original values.
    if (route.query) expect(route.query.parse(asked.query), id).toEqual(input.query)
  }
})

test('an error of the server keeps its code, status and details', async () => {
  // The client puts the server's details next to the HTTP status, so vaultIds ends up one level
  // deeper, in details.details.
  const error = { code: 'CURSOR_EXPIRED', message: 'Old', details: { vaultIds: ['v'] } }
  const server = await startServer(() => ({ status: 410, text: JSON.stringify(error) }))
  await expect(createApiClient({ baseUrl: server.origin })['account.get']()).rejects.toMatchObject({
    code: 'CURSOR_EXPIRED',
    message: 'Old',
    details: { status: 410, details: { vaultIds: ['v'] } },
  })
})

test('whatever else answers is explained, and only a server that is down counts as a lost connection', async () => {
  // No system trusts this fresh self-signed certificate, so the TLS handshake must fail although a
  // server is listening.
  const { key, certificate: cert } = selfSigned()
  const untrusted = createServer({ key, cert }).listen(0, '127.0.0.1')
  await once(untrusted, 'listening')
  onTestFinished(() => void untrusted.close())
  // Each key is a status, a space and the body: '502 <html>Bad gateway</html>' is sent as status
  // 502 with the HTML as text. The value is the expected start of the code and message.
  const answers = {
    '502 <html>Bad gateway</html>': /^NETWORK The server at .* is not available right now \(HTTP 502\)/,
    '404 <html>Not found</html>': /^SYNC_ERROR There is no Velmarch server at http/,
    '200 <html>Welcome</html>': /^SYNC_ERROR There is no Velmarch server at http/,
    '200 ': /^SYNC_ERROR There is no Velmarch server at http/,
    '200 {"token":"t"}': /^SYNC_ERROR This version of Velmarch cannot read/,
  }
  // Joins code and message into one string, so a single pattern checks both. A call that succeeds
  // gives its result as text, which matches none of them.
  const failure = (baseUrl: string, email = 'ada@example.com') =>
    createApiClient({ baseUrl })
      ['auth.prelogin']({ body: { email } })
      .then(String, ({ code, message }) => `${code} ${message}`)
  for (const [answer, words] of Object.entries(answers)) {
    const server = await startServer(() => ({ status: Number(answer.slice(0, 3)), text: answer.slice(4) }))
    expect(await failure(server.origin)).toMatch(words)
  }
  // Nobody listens on this port, so the connection is refused outright.
  const port = await freePort()
  expect(await failure(`http://127.0.0.1:${port}`)).toBe(
    `NETWORK No Velmarch server answers at http://127.0.0.1:${port}.`,
  )
  expect(await failure(`https://127.0.0.1:${(untrusted.address() as AddressInfo).port}`)).toMatch(
    /^NETWORK This computer does not trust the certificate/,
  )
  // Here the connection is made and then cut before an answer, which must be told apart from a
  // server that is not there.
  const { origin: broken } = await startHttpServer((request) => request.socket.destroy())
  expect(await failure(broken)).toMatch(/^NETWORK The connection to .* was lost before it answered/)
  // Refused before anything is sent.
  expect(await failure('http://127.0.0.1:1', 'nobody')).toBe('SYNC_ERROR email: Invalid email address')
})

test('nothing is sent to a server without encryption, not even after a redirect', async () => {
  const insecure = createApiClient({
    baseUrl: 'http://sync.example.com',
    // If the client tried to send anything, the test would see this error and not VALIDATION.
    fetch: () => Promise.reject(new Error('sent')),
  })
  await expect(insecure['account.get']()).rejects.toMatchObject({
    code: 'VALIDATION',
    details: { serverUrl: 'http://sync.example.com' },
  })

  const other = await startServer(() => ({ text: '{}' }))
  // Status 307 asks for the same method and body at the new address, so a client that followed it
  // would pass the request on to the other server.
  const server = await startHttpServer((_, response) => response.writeHead(307, { location: other.origin }).end())
  const client = createApiClient({ baseUrl: server.origin })
  await expect(client['auth.logout']({ body: {} })).rejects.toMatchObject({
    code: 'SYNC_ERROR',
    message: `${server.origin} redirects to ${other.origin}. If that is your server, enter its address.`,
  })
  // The error alone would not prove that the second server was left alone. Its empty record does.
  expect(other.asked).toEqual([])
})

test('a deeply nested answer is refused before it is parsed', async () => {
  const read = (answer: string) =>
    createApiClient({ baseUrl: 'https://example.org', fetch: async () => new Response(answer) })['health.get']()
  // A million open brackets could exhaust the stack of a recursive parser, so the client has to
  // refuse them by itself.
  await expect(read('['.repeat(1_000_000))).rejects.toThrow('too long')
  // Brackets inside a string are not nesting. The quote and the backslash before each of the 1000
  // brackets are escaped in the JSON, so a check that loses track of where the string ends would
  // refuse this valid answer.
  const version = '"\\['.repeat(1000)
  await expect(read(JSON.stringify({ ok: true, version }))).resolves.toMatchObject({ version })
})
