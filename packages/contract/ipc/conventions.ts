import { z } from 'zod'

export const UInt = z.int().min(0)
export const SessionId = z.string().min(1)
/** The id under which one connection attempt is followed: a session's, or the one a file pane connects under. */
export const ProgressId = z.string().min(1).max(200)
/** Bytes cross as they are, not as text. */
export const Bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array)

/** A channel without input takes no payload; one without result answers none. */
export const Nothing = z.void()

export type InvokeTable = Record<string, { in: z.ZodType; out: z.ZodType }>
