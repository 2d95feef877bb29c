import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { validateServerUrl } from '#core-model/account/server-url'
import { type RequestMethod, requestMethods } from '#rpc/methods'
import type { InvokeChannel } from './channels.ts'

export const UInt = z.int().min(0)
export const SessionId = z.string().min(1)
export const SftpId = z.string().min(1)
/** The id under which one connection attempt is followed: a session's, or the one a file pane connects under. */
export const ProgressId = boundedText(200).min(1)
/** Bytes cross as they are, not as text. */
export const Bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array)

const TerminalSide = z.int().min(1).max(10_000)
/** Written into every record that carries a terminal's size. */
export const terminalSize = { cols: TerminalSide, rows: TerminalSide }

export const Password = z.string().min(1)
/** Written into every record that says who asks: a code from an authenticator, or one of the recovery codes. */
export const secondFactor = { totp: z.string().optional(), recoveryCode: z.string().optional() }
export const ServerUrl = z
  .string()
  .trim()
  .refine((url) => validateServerUrl(url) === undefined, 'serverUrl must be https (http only for localhost)')

/** A channel without input takes no payload; one without result answers none. */
export const Nothing = z.void()

/** What is needed of a schema here. The compiler takes seconds to compare the whole of zod's type so many times. */
export interface Schema {
  safeParse(value: unknown): z.ZodSafeParseResult<unknown>
}
export type InvokeEntry = { in: Schema; out: Schema }
/** The requests of one handler group. */
export type InvokeTable = Partial<Record<InvokeChannel, InvokeEntry>>

type CoreMethods = typeof requestMethods
/** A request that is the core's own: both schemas are those of the core's method. */
export function mirror<Method extends RequestMethod>(
  method: Method,
): { in: CoreMethods[Method]['params']; out: CoreMethods[Method]['result'] } {
  const { params, result } = requestMethods[method]
  return { in: params, out: result }
}
