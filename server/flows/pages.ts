/*
 * Serves the browser's side of sign-in and the landing pages of links. A `state` in the path,
 * query or form names a flow that began elsewhere; if it is no longer open, the person sees the
 * expired page. The provider callbacks pass a promise of an identity to one shared function, which
 * finishes or abandons the flow and redirects to the application. Passkey pages instead post their
 * answer as JSON and receive the next address.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { Id } from '#contract/api/values'
import { createLogger } from '#core-model/logger'
import { addressOf } from '../address.ts'
import type { ServerContext } from '../handler.ts'
import { abandonCeremony, ceremonyOf, finishCeremony } from './ceremony.ts'
import type { Flows } from './flows.ts'
import type { Identity } from './identity.ts'
import { OIDC_RETURN_PATH } from './oidc.ts'
import { ceremonyPage, linkPage, noticePage, type Page } from './pages/page.ts'
import { identifyBySaml, samlMetadata } from './saml.ts'

const logger = createLogger('server.pages')

const BODY_LIMIT = 64 * 1024
/**
 * In bytes, 262,144. The XML arrives as Base64, which adds a third, so at most about 196,000 bytes
 * of XML fit.
 */
const SAML_LIMIT = 256 * 1024
/** The redirect after a form: reloading the page must not submit it again. */
const SEE_OTHER = 303
const OneState = z.object({ state: z.string() })
const OneTeam = z.object({ teamId: Id })
/**
 * SAML's POST binding prescribes these field names, including their capitals.
 */
const SamlForm = z.object({ RelayState: z.string(), SAMLResponse: z.string() })
/**
 * A body without `credential` is valid: the Cancel button sends `{}`.
 */
const CeremonyAnswer = z.object({ credential: z.unknown().optional() })

const WORKS = noticePage('The account server works', 'Enter the address of this page as the server URL in Velmarch.')
const EXPIRED = noticePage('This page has expired', 'Return to Velmarch and start again.')
const INVITATION = linkPage(
  'You are invited to a team',
  'In Velmarch, open Settings › Account & Sync, choose “Create account”, and paste it as the server URL. If you already have an account on this server, choose “Teams” and “Join a team” instead.',
)
const SHARED_SESSION = linkPage(
  'A terminal is shared with you',
  'In Velmarch, open Settings › Account & Sync, choose “Join a shared session”, and paste it there.',
)

/** The pages that people see in a browser. None of them needs a session. */
export function addPages(http: FastifyInstance, context: ServerContext): void {
  const { flows, limits } = context
  const route = {
    bodyLimit: BODY_LIMIT,
    config: { id: 'page' },
    // Fastify runs this hook before it reads the body, so a call is counted against its address
    // before any parsing.
    onRequest: async ({ raw }: FastifyRequest) => limits.take('anonymousCall', addressOf(raw)),
  }

  // Whoever has just set up a proxy looks here first, and monitors ask for the head.
  http.get('/', { ...route, exposeHeadRoute: true }, async (_, reply) => show(reply, WORKS))

  http.get('/passkey/:state', route, async ({ params }, reply) => {
    const ceremony = ceremonyOf(context, OneState.parse(params).state)
    return show(reply, ceremony ? ceremonyPage(ceremony) : EXPIRED)
  })
  http.post('/passkey/:state', route, async ({ params, body }) => {
    const { state } = OneState.parse(params)
    const { credential } = CeremonyAnswer.parse(body)
    // Without a credential the ceremony is abandoned. Both branches yield the address that the
    // page's script opens next.
    const next = credential ? await finishCeremony(context, state, credential) : abandonCeremony(context, state)
    return { next }
  })

  http.get(OIDC_RETURN_PATH, route, async ({ query, url }, reply) => {
    // `safeParse` does not throw, so a missing or repeated `state` leads to the expired page like
    // an unknown one.
    const state = OneState.safeParse(query).data?.state ?? ''
    const task = flows.signOn.taskOf(state)
    if (!task || !flows.provider) return show(reply, EXPIRED)
    // Keeps the query with its question mark: "/sso/callback?code=a&state=b" becomes
    // "?code=a&state=b", which `identify` appends to the public return address. The promise is not
    // awaited here, because `redirectToApp` handles its failure.
    const identifying = flows.provider.identify(state, task, url.slice(OIDC_RETURN_PATH.length))
    return redirectToApp(reply, flows.signOn, state, identifying)
  })

  http.get('/saml/:teamId/metadata', route, async ({ params }, reply) =>
    reply.type('application/samlmetadata+xml').send(await samlMetadata(context, OneTeam.parse(params).teamId)),
  )
  // Form bodies are accepted only on these routes.
  void http.register(async (forms) => {
    // Fastify confines a parser to the plugin that adds it, so moving this to `http` would open
    // the other routes to form posts.
    forms.addContentTypeParser(
      'application/x-www-form-urlencoded',
      { parseAs: 'string' },
      async (_: FastifyRequest, text: string) => Object.fromEntries(new URLSearchParams(String(text))),
    )
    forms.post('/saml/:teamId/acs', { ...route, bodyLimit: SAML_LIMIT }, async ({ body, raw }, reply) => {
      const { RelayState: state, SAMLResponse: answer } = SamlForm.parse(body)
      // Checked before the answer is examined, so a post without an open flow costs no XML
      // parsing.
      if (!flows.saml.taskOf(state)) return show(reply, EXPIRED)
      return redirectToApp(reply, flows.saml, state, identifyBySaml(context, state, answer, addressOf(raw)))
    })
  })

  http.get('/invite/:token', route, async (_, reply) => show(reply, INVITATION))
  http.get('/share/:id', route, async (_, reply) => show(reply, SHARED_SESSION))
}

/** Redirects the browser to the application, without a code if the provider does not vouch for anybody. */
async function redirectToApp<Task>(
  reply: FastifyReply,
  flow: Flows<Task, Identity>,
  state: string,
  identifying: Promise<Identity>,
): Promise<FastifyReply> {
  // The second callback handles only a failed identification. An error thrown by `flow.finish`
  // passes through to Fastify and is not logged as a failed sign-on.
  const next = await identifying.then(
    (identity) => flow.finish(state, identity),
    (error: unknown) => {
      // Only the message is logged: the error's other fields identify the person.
      logger.warn('a sign-on failed', { reason: error instanceof Error ? error.message : 'unknown' })
      return flow.abandon(state)
    },
  )
  return next ? reply.redirect(next, SEE_OTHER) : show(reply, EXPIRED)
}

/**
 * The policy holds hashes of the inline script and style, so it must be sent with the HTML it was
 * made for. Page addresses can contain a state or token, hence no caching and no referrer.
 */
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
