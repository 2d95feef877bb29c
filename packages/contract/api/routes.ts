import type { z } from 'zod'
import type { Route } from './route.ts'
import { accountRoutes } from './account.ts'
import { sessionRoutes } from './session.ts'
import { signInRoutes } from './sign-in.ts'
import { syncRoutes } from './sync.ts'
import { teamChainRoutes } from './team-chain.ts'
import { teamRoutes } from './teams.ts'
import { vaultRoutes } from './vaults.ts'

/** All that the account server answers. Its client and the server itself are both made from this. */
export const routes = {
  ...accountRoutes,
  ...vaultRoutes,
  ...syncRoutes,
  ...teamRoutes,
  ...teamChainRoutes,
  ...sessionRoutes,
  ...signInRoutes,
}

export type Routes = typeof routes
export type RouteId = keyof Routes
type SocketRouteId = { [Id in RouteId]: Routes[Id]['method'] extends 'WS' ? Id : never }[RouteId]
export type HttpRouteId = Exclude<RouteId, SocketRouteId>

/** Those that are asked and answered, each with its id. */
export const httpRoutes = Object.entries<Route>(routes).filter(([, { method }]) => method !== 'WS') as [
  HttpRouteId,
  Route,
][]

/** A part of a request, as it is once read; nothing for a route without that part. */
export type RoutePart<Id extends RouteId, Part extends 'params' | 'query' | 'body'> =
  Routes[Id] extends Record<Part, infer Schema> ? z.output<Schema> : undefined

/** What a route answers, as its caller reads it. */
export type RouteResponse<Id extends HttpRouteId> = z.output<Routes[Id]['response']>
