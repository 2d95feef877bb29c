import { z } from 'zod'

/** An error as windows receive it. They display only these fields. */
export const IpcErrorData = z.object({ code: z.string(), message: z.string(), details: z.unknown().optional() })
export type IpcErrorData = z.infer<typeof IpcErrorData>

/** The response to every request. */
export type IpcResult = { ok: true; value?: unknown } | { ok: false; error: IpcErrorData }
