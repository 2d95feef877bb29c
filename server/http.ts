import { Readable } from 'node:stream'
import Fastify, { type FastifyInstance, type FastifyReply, type FastifyRequest } from 'fastify'
import { z } from 'zod'
import { FIRST_PROBLEM, jsonDepth } from '#core-model/foreign-json'
import { createLogger } from '#core-model/logger'
import { CLIENT_HEADER, pathOf, type Route } from '#contract/api/route'
import { type HttpRouteId, httpRoutes } from '#contract/api/routes'
import { addressOf } from './address.ts'
import { addPages } from './flows/pages.ts'
import type { ServerContext, Session } from './handler.ts'
import { handlers } from './handlers.ts'
import { Refusal, refuseClient } from './refusal.ts'
import { assertRight } from './rights.ts'
import { readSession } from './sessions.ts'

const logger = createLogger('server')

const KIB = 1024
const MIB = 1024 * KIB
/** The maximum length of a body. The largest holds a full batch of items. */
const BODY_LIMITS: Partial<Record<HttpRouteId, number>> = { 'sync.push': 16 * MIB, 'logs.chunks.put': 2 * MIB }
const BODY_LIMIT = MIB
/** For requests without a session. */
const ANONYMOUS_BODY_LIMIT = 64 * KIB
/** A full batch takes a while on a slow connection, but an idle one must not stay open forever. */
const REQUEST_TIMEOUT_MS = 5 * 60_000
/** Passkey ids are long, and percent-encoded. */
const PARAM_MAX = 3 * KIB
const CLIENT_MAX = 128

/** Serves all HTTP routes of the API. */
export function createHttp(context: ServerContext): FastifyInstance {
  const http = Fastify({
    requestTimeout: REQUEST_TIMEOUT_MS,
    routerOptions: { maxParamLength: PARAM_MAX },
    exposeHeadRoutes: false,
    forceCloseConnections: true,
  })
  const sessions = new WeakMap<FastifyRequest, Session>()
  const parse = http.getDefaultJsonParser('error', 'error')
  http.addContentTypeParser<Buffer>('application/json', { parseAs: 'buffer' }, (request, body, done) => {
    if (jsonDepth()(body)) return done(new Refusal('VALIDATION', 'The body is nested too deeply'))
    return parse(request, body.toString(), done)
  })

  for (const [id, route] of httpRoutes) {
    const isAnonymous = route.auth === 'none'
    http.route({
      method: route.method,
      url: pathOf(route),
      bodyLimit: BODY_LIMITS[id] ?? (isAnonymous ? ANONYMOUS_BODY_LIMIT : BODY_LIMIT),
      config: { id },
      // Checked before any of the body is read.
      onRequest: async (request) => {
        if (isAnonymous) context.limits.take('anonymousCall', addressOf(request.raw))
        else sessions.set(request, authenticate(context, request))
      },
      handler: async (request, reply) => {
        const session = sessions.get(request)
        const answer = await respond(context, id, route, request, session ?? null)
        return reply.send(answer)
      },
    })
  }

  addPages(http, context)
  http.setNotFoundHandler(async () => refuseClient('NOT_FOUND', 'There is no such address'))
  http.setErrorHandler(async (error, request, reply) => {
    const refusal = refusalOf(error)
    if (refusal.status >= 500) logger.error('a request failed', { route: routeOf(request), error })
    return reply.status(refusal.status).send(refusal.toJSON())
  })
  http.addHook('onResponse', async (request, reply) => logResponse(request, reply, sessions.get(request)))
  return http
}

async function respond(
  context: ServerContext,
  id: HttpRouteId,
  route: Route,
  request: FastifyRequest,
  session: Session | null,
): Promise<unknown> {
  const read = (part: 'params' | 'query' | 'body'): unknown => route[part]?.parse(request[part], FIRST_PROBLEM)
  const parts = { params: read('params'), query: read('query'), body: read('body') }
  if (session) assertRight(context, id, session.userId, parts)
  const input = { ...parts, session, address: addressOf(request.raw), client: clientOf(request) }

  const handler = handlers[id]
  if (typeof handler === 'function')
    return context.database.transaction((): unknown => Reflect.apply(handler, undefined, [context, input]))
  const answer: unknown = await Reflect.apply(handler.wait, handler, [context, input])
  return isStream(answer) ? Readable.from(answer) : answer
}

function authenticate(context: ServerContext, request: FastifyRequest): Session {
  const [, token] = /^Bearer (\S+)$/.exec(request.headers.authorization ?? '') ?? []
  try {
    if (!token) refuseClient('UNAUTHORIZED', 'Sign in first')
    const session = readSession(context, token, clientOf(request))
    context.knownNetworks.add(session.userId, addressOf(request.raw))
    return session
  } catch (error) {
    // Guessing tokens counts towards the limit for requests without a session.
    context.limits.take('anonymousCall', addressOf(request.raw))
    throw error
  }
}

function clientOf({ headers }: FastifyRequest): string | null {
  const client = headers[CLIENT_HEADER]
  return typeof client === 'string' ? client.slice(0, CLIENT_MAX) : null
}

function refusalOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error
  if (error instanceof z.ZodError) return new Refusal('VALIDATION', z.prettifyError(error))
  const status: unknown = Reflect.get(Object(error), 'statusCode')
  if (status === 413) return new Refusal('TOO_LARGE', 'The request is too long')
  // Other requests that the library refuses, such as a body that is not JSON.
  if (typeof status === 'number' && status < 500) return new Refusal('VALIDATION', 'The request is malformed')
  return new Refusal('INTERNAL', 'The server failed. Try again later.')
}

const isStream = (answer: unknown): answer is AsyncIterable<string> =>
  typeof answer === 'object' && answer !== null && Symbol.asyncIterator in answer

const routeOf = ({ routeOptions }: FastifyRequest): unknown => Reflect.get(routeOptions.config, 'id')

/** Logs only the route: paths and bodies identify people, vaults and hosts. */
function logResponse(request: FastifyRequest, { statusCode, elapsedTime }: FastifyReply, session?: Session): void {
  if (statusCode < 400) return
  logger.info('refused', {
    route: routeOf(request),
    status: statusCode,
    ms: Math.round(elapsedTime),
    user: session?.userId,
  })
}
