/*
 * Puts an HTTP server in front of the account server, so that a test can falsify the answers of
 * single routes. A request is read completely, matched to its route and handed to that route's
 * rule together with `forward`, which makes the real call; without a rule, `forward` runs
 * directly. Upgrades bypass the rules: their two sockets are piped into each other and collected,
 * so that a test can cut them.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { onTestFinished } from 'vitest'
import type { HttpRouteId, RoutePart, RouteResponse } from '#contract/api/routes'
import type { ErrorBody } from '#contract/api/values'
import { findRoute } from './api-routes.ts'

interface Answer<Body> {
  status: number
  body: Body
}
interface Asked<Id extends HttpRouteId> {
  path: string
  query: URLSearchParams
  /** A rule may change this before it forwards the request. */
  body: RoutePart<Id, 'body'>
}

/**
 * Handles the requests of one route. It may call the server once, several times or not at all, and can return any
 * answer without dropping the connection.
 */
export type Rule<Id extends HttpRouteId> = (
  asked: Asked<Id>,
  forward: () => Promise<Answer<RouteResponse<Id>>>,
) => Promise<Answer<RouteResponse<Id> | ErrorBody> | undefined>

/** A proxy between a client and the account server. Forwards everything until a rule is set. Stopped after the test. */
export async function startHostileProxy(serverUrl: string) {
  const rules = new Map<HttpRouteId, (asked: Asked<never>, forward: () => Promise<Answer<never>>) => Promise<unknown>>()
  const sockets = new Set<Socket>()

  const pass = async (request: IncomingMessage, response: ServerResponse) => {
    const url = new URL(request.url!, serverUrl)
    const text = Buffer.concat(await request.toArray()).toString()
    // An empty body becomes undefined, so that `forward` sends none: fetch refuses a GET request
    // with a body.
    const asked = { path: url.pathname, query: url.searchParams, body: text === '' ? undefined : JSON.parse(text) }
    // Query and body are read when this is called, so a rule's changes to them reach the server:
    // `query` belongs to `url`. A changed `path` has no effect.
    const forward = async () => {
      // The body is serialized again and may get another length, so the old content-length must
      // not be passed on. fetch sets it anew, and the host, too.
      const { host: _, connection: __, 'content-length': ___, ...headers } = request.headers
      const answer = await fetch(url, {
        method: request.method!,
        headers: Object.entries(headers).map(([name, value]) => [name, String(value)]),
        ...(asked.body !== undefined && { body: JSON.stringify(asked.body) }),
      })
      const body = await answer.text()
      return {
        status: answer.status,
        body: answer.headers.get('content-type')?.includes('json') ? JSON.parse(body) : body,
      }
    }
    const route = findRoute(request.method!, url.pathname)
    const rule = route && rules.get(route[0])
    const answer = await (rule ? Reflect.apply(rule, undefined, [asked, forward]) : forward())
    // The client sees a broken connection, but the server may have carried out the request if the
    // rule called `forward`.
    if (!answer) return request.socket.destroy()
    const isText = typeof answer.body === 'string'
    response.writeHead(answer.status, { 'content-type': isText ? 'text/plain' : 'application/json' })
    return response.end(isText ? answer.body : JSON.stringify(answer.body))
  }

  const proxy = createServer((request, response) => void pass(request, response).catch(() => request.socket.destroy()))
  proxy.on('upgrade', (request: IncomingMessage, near: Socket, head: Buffer) => {
    const far = connect(Number(new URL(serverUrl).port), '127.0.0.1')
    const headers = request.rawHeaders.flatMap((text, index) =>
      index % 2 === 0 ? [`${text}: ${request.rawHeaders[index + 1]}`] : [],
    )
    far.write([`GET ${request.url} HTTP/1.1`, ...headers, '', ''].join('\r\n'))
    // These bytes arrived together with the client's header and would be missing from the pipe.
    far.write(head)
    near.pipe(far).pipe(near)
    for (const [socket, other] of [
      [near, far],
      [far, near],
    ] as const) {
      // Destroying a destroyed socket does nothing, so the two cannot keep triggering each other.
      socket.on('error', () => {}).on('close', () => other.destroy())
      sockets.add(socket)
    }
  })
  proxy.listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  const dropSockets = () => sockets.forEach((socket) => socket.destroy())
  onTestFinished(() => {
    // closeAllConnections does not affect upgraded sockets, so they need their own end.
    dropSockets()
    proxy.close().closeAllConnections()
  })

  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    /** Sets a rule for a route. Returns the function that removes it. */
    on<Id extends HttpRouteId>(id: Id, rule: Rule<Id>): () => void {
      rules.set(id, rule)
      return () => void rules.delete(id)
    },
    /** Disconnects every WebSocket. */
    dropSockets,
  }
}
