import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { validateServerUrl } from '#core-model/account/server-url'
import { type RequestMethod, requestMethods } from '#rpc/methods'
import type { InvokeChannel } from './channels.ts'

export const UInt = z.int().min(0)
export const SessionId = z.string().min(1)
export const SftpId = z.string().min(1)
/** Identifies a connection attempt: the id of a session, or the one that a file pane chose for its connect. */
export const ProgressId = boundedText(200).min(1)
/** Bytes are transferred as they are, not as text. */
export const Bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array)

const TerminalSide = z.int().min(1).max(10_000)
/** Included in every record with a terminal size. */
export const terminalSize = { cols: TerminalSide, rows: TerminalSide }

export const Password = z.string().min(1)
/** Included in every record that proves the person's identity: a code from an authenticator, or a recovery code. */
export const secondFactor = { totp: z.string().optional(), recoveryCode: z.string().optional() }
export const ServerUrl = z
  .string()
  .trim()
  .refine((url) => validateServerUrl(url) === undefined, 'serverUrl must be https (http only for localhost)')

/** For channels without input or without a result. */
export const Nothing = z.void()

/**
 * Only the part of a schema that is needed here. Comparing zod's full type this often would take the compiler seconds.
 */
export interface Schema {
  safeParse(value: unknown): z.ZodSafeParseResult<unknown>
}
export type InvokeEntry = { in: Schema; out: Schema }
/** The requests of one group of handlers. */
export type InvokeTable = Partial<Record<InvokeChannel, InvokeEntry>>

type CoreMethods = typeof requestMethods
/** A request that is passed on to the core unchanged. Its schemas are those of the core's method. */
export function mirror<Method extends RequestMethod>(
  method: Method,
): { in: CoreMethods[Method]['params']; out: CoreMethods[Method]['result'] } {
  const { params, result } = requestMethods[method]
  return { in: params, out: result }
}
