import type { z } from 'zod'

/** What is needed of a record here. The compiler takes seconds to compare the whole of zod's type so many times. */
interface Schema {
  parse(value: unknown): unknown
  safeParse(value: unknown): z.ZodSafeParseResult<unknown>
}

/** One operation of the account server. */
export interface Route {
  /** "WS": a WebSocket, opened by whoever speaks on it. */
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE' | 'WS'
  /** Below `API_PREFIX`, but for the health check. */
  path: `/${string}`
  /** "user": the request carries the token of a session. */
  auth: 'none' | 'user'
  params?: Schema
  /** Travels as text. */
  query?: Schema
  body?: Schema
  /** Of an answer with status 200; any failure is an `ErrorBody`. */
  response?: Schema
}
export type RouteTable = Record<string, Route>

export const API_PREFIX = '/api/v1'
/** Says which application and version asks. */
export const CLIENT_HEADER = 'x-velmarch-client'

export const formatClientHeader = (application: string, version: string): string => `velmarch-${application}/${version}`

export const HEALTH_PATH = '/healthz'
export const pathOf = ({ path }: Route): string => (path === HEALTH_PATH ? path : API_PREFIX + path)
