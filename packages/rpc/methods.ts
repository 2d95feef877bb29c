/*
 * Joins the method tables into one registry, from which come both the types of params and results
 * and the schemas that are looked up at run time. Requests have a params and a result schema,
 * notifications only params. A method added to one of the tables is thus known here without
 * further changes.
 */
import type { z } from 'zod'
import { connectionMethods } from './methods/connections.ts'
import { clientNotifications, coreNotifications, reverseRequests } from './methods/events.ts'
import { fileMethods } from './methods/files.ts'
import { keyMethods } from './methods/keys.ts'
import { networkMethods } from './methods/network.ts'

// Declared explicitly, because the inferred type is too long for a declaration file.
type RequestMethods = typeof connectionMethods & typeof fileMethods & typeof networkMethods & typeof keyMethods

export const requestMethods: RequestMethods = {
  ...connectionMethods,
  ...fileMethods,
  ...networkMethods,
  ...keyMethods,
}

type Requests = RequestMethods & typeof reverseRequests
type Messages = Requests & typeof coreNotifications & typeof clientNotifications

export type RequestMethod = keyof RequestMethods
export type ReverseMethod = keyof typeof reverseRequests
export type CoreNotification = keyof typeof coreNotifications

/** The params of a request or notification, as in `Params<'conn.open'>`. */
export type Params<Method extends string> = Method extends keyof Messages
  ? z.infer<Messages[Method]['params']>
  : unknown
/** The result of a request. */
export type Result<Method extends string> = Method extends keyof Requests
  ? z.infer<Requests[Method]['result']>
  : unknown

/**
 * Without the reverse requests, which go from the core to the application.
 */
export const REQUEST_METHODS = Object.keys(requestMethods) as RequestMethod[]

/**
 * Typed with plain string keys, since the lookups below take any name.
 */
const requests: Record<string, { params: z.ZodType; result: z.ZodType }> = { ...requestMethods, ...reverseRequests }
const messages: Record<string, { params: z.ZodType }> = { ...requests, ...coreNotifications, ...clientNotifications }

/**
 * For an unknown name, reading `.params` without the check would throw.
 */
export function paramsSchema(method: string): z.ZodType | undefined {
  return Object.hasOwn(messages, method) ? messages[method]!.params : undefined
}

/**
 * Also undefined for notifications, which have no answer.
 */
export function resultSchema(method: string): z.ZodType | undefined {
  return Object.hasOwn(requests, method) ? requests[method]!.result : undefined
}
