import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { createLogger } from '#core-model/logger'
import { addressOf } from '../address.ts'
import type { ServerContext } from '../handler.ts'
import { abandonCeremony, ceremonyOf, finishCeremony } from './ceremony.ts'
import { OIDC_RETURN_PATH } from './oidc.ts'
import { ceremonyPage, linkPage, noticePage, type Page } from './pages/page.ts'

const logger = createLogger('server.pages')

const BODY_LIMIT = 64 * 1024
const OneState = z.object({ state: z.string() })
const CeremonyAnswer = z.object({ credential: z.unknown().optional() })

const EXPIRED = noticePage('This page has expired', 'Return to Velmarch and start again.')
const INVITATION = linkPage('You are invited to a team')
const SHARED_SESSION = linkPage('A terminal is shared with you')

/** What people see in a browser. None of it needs a session. */
export function addPages(http: FastifyInstance, context: ServerContext): void {
  const { flows, limits } = context
  const route = {
    bodyLimit: BODY_LIMIT,
    config: { id: 'page' },
    onRequest: async ({ raw }: FastifyRequest) => limits.take('anonymousCall', addressOf(raw)),
  }

  http.get('/passkey/:state', route, async ({ params }, reply) => {
    const ceremony = ceremonyOf(context, OneState.parse(params).state)
    return show(reply, ceremony ? ceremonyPage(ceremony) : EXPIRED)
  })
  http.post('/passkey/:state', route, async ({ params, body }) => {
    const { state } = OneState.parse(params)
    const { credential } = CeremonyAnswer.parse(body)
    const next = credential ? await finishCeremony(context, state, credential) : abandonCeremony(context, state)
    return { next }
  })

  http.get(OIDC_RETURN_PATH, route, async ({ query, url }, reply) => {
    const state = OneState.safeParse(query).data?.state ?? ''
    const task = flows.signOn.taskOf(state)
    if (!task || !flows.provider) return show(reply, EXPIRED)
    const next = await flows.provider.identify(state, task, url.slice(OIDC_RETURN_PATH.length)).then(
      (identity) => flows.signOn.finish(state, identity),
      (error: unknown) => {
        // Its details name the person.
        logger.warn('a sign-on failed', { reason: error instanceof Error ? error.message : 'unknown' })
        return flows.signOn.abandon(state)
      },
    )
    return next ? reply.redirect(next) : show(reply, EXPIRED)
  })

  http.get('/invite/:token', route, async (_, reply) => show(reply, INVITATION))
  http.get('/share/:id', route, async (_, reply) => show(reply, SHARED_SESSION))
}

function show(reply: FastifyReply, { html, policy }: Page): FastifyReply {
  return reply
    .headers({
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': policy,
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
    })
    .send(html)
}
