import { z } from 'zod'

/** What a window sees of a failure: everything it shows comes from these three. */
export const IpcErrorData = z.object({ code: z.string(), message: z.string(), details: z.unknown().optional() })
export type IpcErrorData = z.infer<typeof IpcErrorData>

/** The answer of every request. */
export type IpcResult = { ok: true; value?: unknown } | { ok: false; error: IpcErrorData }
