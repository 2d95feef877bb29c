import { CLIENT_HEADER, pathOf, type Route } from '#contract/api/route'
import { type HttpRouteId, httpRoutes, type RoutePart, type RouteResponse } from '#contract/api/routes'
import { internalError } from '#core-model/errors'
import { FIRST_PROBLEM, jsonDepth } from '#core-model/foreign-json'
import { readJson, refusal, toVelmarchError, unreadable } from './errors.ts'
import { orNetworkError, type Fetch, type ServerFetch, serverFetch } from './server-fetch.ts'

export interface ApiClientOptions {
  /** As entered by the person. Only its scheme, host and port are used. */
  baseUrl: string
  /** Called for every request that needs a session. */
  getToken?: () => string | null | undefined | Promise<string | null | undefined>
  fetch?: Fetch | undefined
  /** The name and version of the application. Requests without a session omit it. */
  client?: string | undefined
}

type Part = 'params' | 'query' | 'body'
type Given<Id extends HttpRouteId> = {
  [P in Exclude<Part, 'query'> as RoutePart<Id, P> extends undefined ? never : P]: RoutePart<Id, P>
}
/** The input of a route. If every query parameter is optional, so is the query. */
type RouteInput<Id extends HttpRouteId> = Given<Id> &
  (RoutePart<Id, 'query'> extends undefined ? unknown : { query?: RoutePart<Id, 'query'> })

export type ApiClient = {
  [Id in HttpRouteId]: (
    ...input: keyof Given<Id> extends never ? [input?: RouteInput<Id>] : [input: RouteInput<Id>]
  ) => Promise<RouteResponse<Id>>
}

/**
 * How long a full batch takes at 1 Mbit/s. Waiting longer for a server that does not respond would block all syncing.
 */
const TIME_LIMIT_MS = 120_000
/** Several times the longest possible response, a full page of items. */
const ANSWER_MAX_BYTES = 24 * 1024 * 1024

/** The account server's routes as functions. Requests and responses are validated against their schemas. */
export function createApiClient(options: ApiClientOptions): ApiClient {
  const request = serverFetch(options.baseUrl, options.fetch)
  const operations = httpRoutes.map(([id, route]) => [
    id,
    async (input: Partial<Record<Part, unknown>> = {}) => {
      try {
        return await ask(route, input, options, request)
      } catch (error) {
        throw toVelmarchError(error)
      }
    },
  ])
  return Object.fromEntries(operations)
}

async function ask(
  route: Route,
  { params, query, body }: Partial<Record<Part, unknown>>,
  { baseUrl, getToken, client }: ApiClientOptions,
  request: ServerFetch,
): Promise<unknown> {
  const headers: Record<string, string> = {}
  if (client) headers[CLIENT_HEADER] = client
  if (route.body) headers['content-type'] = 'application/json'
  const token = route.auth === 'user' && (await getToken?.())
  if (token) headers['authorization'] = `Bearer ${token}`

  const response = await request(addressOf(route, params, query), {
    method: route.method,
    headers,
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
    ...(route.body && { body: JSON.stringify(route.body.parse(body)) }),
  })
  const answer = readJson(await readText(baseUrl, response))
  if (!response.ok) throw refusal(baseUrl, response, answer)
  const { data, error } = route.response?.safeParse(answer, FIRST_PROBLEM) ?? {}
  if (error) throw unreadable(baseUrl, answer, error)
  return data
}

function addressOf(route: Route, params: unknown, query: unknown): string {
  const path = pathOf(route).replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(textOf(params, name)))
  if (!route.query || !query) return path
  const members = Object.entries(Object(route.query.parse(query))).filter(([, value]) => value !== undefined)
  return `${path}?${new URLSearchParams(members.map(([name, value]) => [name, String(value)])).toString()}`
}

const textOf = (params: unknown, name: string): string => String(Reflect.get(Object(params), name))

/** Decodes the response in chunks: decoding a full page at once would block the event loop. */
async function readText(baseUrl: string, response: Response): Promise<string> {
  const decoder = new TextDecoder()
  const isTooDeep = jsonDepth()
  let text = ''
  let length = 0
  const reader = response.body?.getReader()
  for (;;) {
    const { value } = (reader && (await orNetworkError(baseUrl, reader.read()))) ?? {}
    if (!value) return text + decoder.decode()
    length += value.length
    if (length > ANSWER_MAX_BYTES || isTooDeep(value)) {
      await reader?.cancel()
      throw internalError('SYNC_ERROR', 'The answer of the sync server is too long')
    }
    text += decoder.decode(value, { stream: true })
  }
}
