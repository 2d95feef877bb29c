import type { z } from 'zod'
import type { HttpRouteId, RouteId, RoutePart, Routes } from '#contract/api/routes'
import type { SignInFactor } from '#contract/api/session'
import type { CryptoProvider } from '#crypto/provider'
import type { Heads } from './chain/heads.ts'
import type { ServerConfig } from './config.ts'
import type { Database } from './database.ts'
import type { KnownNetworks } from './known-networks.ts'
import type { BrowserFlows } from './flows/browser-flows.ts'
import type { Identity } from './flows/identity.ts'
import type { LastSeen } from './last-seen.ts'
import type { Limits } from './limits.ts'
import type { OpenSockets } from './live/live.ts'
import type { MailedCodes } from './mail/codes.ts'
import type { Mailer } from './mail/mailer.ts'
import type { ServerSecrets } from './secrets.ts'
import type { Tickets } from './tickets.ts'

/** What the person has proven when the device signed in, or since then. */
export interface SignInProof {
  factor: SignInFactor
  hasSecondFactor: boolean
  /** The identity provider that vouched for the person. */
  provider: string | null
}

export interface Session extends SignInProof {
  userId: string
  deviceId: string
  /** Until this time, sensitive changes need no further confirmation of the person's identity. */
  stepUpUntil: number | null
}

/** What every handler works with. */
export interface ServerContext {
  readonly config: ServerConfig
  readonly now: () => number
  /** For what is deleted because of its age. */
  readonly settledNow: () => number
  readonly database: Database
  readonly secrets: ServerSecrets
  readonly crypto: CryptoProvider
  readonly limits: Limits
  readonly lastSeen: LastSeen
  readonly knownNetworks: KnownNetworks
  readonly live: OpenSockets
  readonly heads: Heads
  /** Tickets that open one WebSocket each. */
  readonly socketTickets: Tickets<Session>
  /** Tickets that prove a passkey of an account, in place of a second factor. */
  readonly passkeyTickets: Tickets<{ userId: string }>
  /** Tickets that prove a person's identity at an identity provider. */
  readonly signOnTickets: Tickets<Identity>
  readonly flows: BrowserFlows
  readonly mailer: Mailer
  readonly mailedCodes: MailedCodes
}

export interface ServerRequest<Id extends RouteId> {
  params: RoutePart<Id, 'params'>
  query: RoutePart<Id, 'query'>
  body: RoutePart<Id, 'body'>
  /** The caller. Never trust what a body says about its sender. */
  session: Routes[Id]['auth'] extends 'user' ? Session : null
  /** The caller's network address, used only for rate limits. */
  address: string
  /** The caller's application and version, if it sends them. */
  client: string | null
}

type Answer<Id extends HttpRouteId> = z.input<Routes[Id]['response']>

/** Runs in a transaction, which is rolled back if it refuses the request. */
type Handler<Id extends HttpRouteId> = (context: ServerContext, request: ServerRequest<Id>) => Answer<Id>
/** For handlers that await something. They open their own transactions, and may return a text as a stream. */
interface WaitingHandler<Id extends HttpRouteId> {
  wait: (
    context: ServerContext,
    request: ServerRequest<Id>,
  ) => Promise<Answer<Id> | (Answer<Id> extends string ? AsyncIterable<string> : never)>
}

/** Handlers by route. Each folder defines its own. */
export type Handlers = { [Id in HttpRouteId]?: Handler<Id> | WaitingHandler<Id> }
