import { z } from 'zod'
import { type RequestMethod, requestMethods } from '#rpc/methods'
import type { InvokeChannel } from './channels.ts'

export const UInt = z.int().min(0)
export const SessionId = z.string().min(1)
export const SftpId = z.string().min(1)
/** The id under which one connection attempt is followed: a session's, or the one a file pane connects under. */
export const ProgressId = z.string().min(1).max(200)
/** Bytes cross as they are, not as text. */
export const Bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array)

/** A channel without input takes no payload; one without result answers none. */
export const Nothing = z.void()

export type InvokeEntry = { in: z.ZodType; out: z.ZodType }
/** The requests of one handler group. */
export type InvokeTable = Partial<Record<InvokeChannel, InvokeEntry>>

/** A request that is the core's own: both schemas are those of the core's method. */
export function mirror<Method extends RequestMethod>(method: Method) {
  const { params, result } = requestMethods[method]
  return { in: params, out: result }
}
