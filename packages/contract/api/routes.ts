import type { z } from 'zod'
import type { Route } from './route.ts'
import { accountRoutes } from './account.ts'
import { sessionRoutes } from './session.ts'
import { signInRoutes } from './sign-in.ts'
import { syncRoutes } from './sync.ts'
import { teamChainRoutes } from './team-chain.ts'
import { teamRoutes } from './teams.ts'
import { vaultRoutes } from './vaults.ts'

/** All routes of the account server. Both the server and its client are generated from this table. */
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

/** The routes with a request and a response, with their ids. */
export const httpRoutes = Object.entries<Route>(routes).filter(([, { method }]) => method !== 'WS') as [
  HttpRouteId,
  Route,
][]

/** A part of a request after parsing. Undefined if the route does not have that part. */
export type RoutePart<Id extends RouteId, Part extends 'params' | 'query' | 'body'> =
  Routes[Id] extends Record<Part, infer Schema> ? z.output<Schema> : undefined

/** The response of a route after parsing. */
export type RouteResponse<Id extends HttpRouteId> = z.output<Routes[Id]['response']>
