import type { z } from 'zod'
import type { HttpRouteId, RouteId, RoutePart, Routes } from '#contract/api/routes'
import type { SignInFactor } from '#contract/api/session'
import type { CryptoProvider } from '#crypto/provider'
import type { Heads } from './chain/heads.ts'
import type { ServerConfig } from './config.ts'
import type { Database } from './database.ts'
import type { BrowserFlows } from './flows/browser-flows.ts'
import type { Identity } from './flows/identity.ts'
import type { Limits } from './limits.ts'
import type { Live } from './live/live.ts'
import type { MailedCodes } from './mail/codes.ts'
import type { Mailer } from './mail/mailer.ts'
import type { ServerSecrets } from './secrets.ts'
import type { Tickets } from './tickets.ts'

export interface Session {
  userId: string
  deviceId: string
  /** How its device signed in. */
  factor: SignInFactor
  /** Until then a sensitive change needs no fresh proof of who asks. */
  stepUpUntil: number | null
}

/** What every handler works with. */
export interface ServerContext {
  readonly config: ServerConfig
  readonly now: () => number
  readonly database: Database
  readonly secrets: ServerSecrets
  readonly crypto: CryptoProvider
  readonly limits: Limits
  readonly live: Live
  readonly heads: Heads
  /** Each opens one WebSocket of a session. */
  readonly socketTickets: Tickets<Session>
  /** Each proves a passkey of an account, in place of a second factor. */
  readonly passkeyTickets: Tickets<{ userId: string }>
  /** Each proves who somebody is to an identity provider. */
  readonly signOnTickets: Tickets<Identity>
  readonly flows: BrowserFlows
  readonly mailer: Mailer
  readonly mailedCodes: MailedCodes
}

export interface ServerRequest<Id extends RouteId> {
  params: RoutePart<Id, 'params'>
  query: RoutePart<Id, 'query'>
  body: RoutePart<Id, 'body'>
  /** Who asks. What a body says of its sender counts for nothing. */
  session: Routes[Id]['auth'] extends 'user' ? Session : null
  /** The caller's network address, for limits alone. */
  address: string
  /** The caller's application and version, where it tells them. */
  client: string | null
}

type Answer<Id extends HttpRouteId> = z.input<Routes[Id]['response']>

/** Runs as one transaction, which a refusal undoes. */
type Handler<Id extends HttpRouteId> = (context: ServerContext, request: ServerRequest<Id>) => Answer<Id>
/** Waits for others, and opens its own transactions. A text may come as a stream. */
interface WaitingHandler<Id extends HttpRouteId> {
  wait: (
    context: ServerContext,
    request: ServerRequest<Id>,
  ) => Promise<Answer<Id> | (Answer<Id> extends string ? AsyncIterable<string> : never)>
}

/** By route. Each folder has some of them. */
export type Handlers = { [Id in HttpRouteId]?: Handler<Id> | WaitingHandler<Id> }
