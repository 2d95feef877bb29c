import type { z } from 'zod'

/**
 * Only the part of a schema that is needed here. Comparing zod's full type this often would take the compiler seconds.
 */
interface Schema {
  parse(value: unknown, options?: z.core.ParseContext): unknown
  safeParse(value: unknown, options?: z.core.ParseContext): z.ZodSafeParseResult<unknown>
}

/** One operation of the account server. */
export interface Route {
  /** "WS" is a WebSocket. */
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE' | 'WS'
  /** Relative to `API_PREFIX`, except for the health check. */
  path: `/${string}`
  /** "user" requires a session token. */
  auth: 'none' | 'user'
  params?: Schema
  /** Sent as text. */
  query?: Schema
  body?: Schema
  /** The response with status 200. Every error is an `ErrorBody`. */
  response?: Schema
}
export type RouteTable = Record<string, Route>

export const API_PREFIX = '/api/v1'
/** Contains the name and version of the application. */
export const CLIENT_HEADER = 'x-velmarch-client'

export const formatClientHeader = (application: string, version: string): string => `velmarch-${application}/${version}`

export const HEALTH_PATH = '/healthz'
export const pathOf = ({ path }: Route): string => (path === HEALTH_PATH ? path : API_PREFIX + path)
