import { z } from 'zod'

/** "ready" says that a stream is open and attached, not that a shell has shown its prompt. */
export const SessionState = z.enum(['connecting', 'authenticating', 'ready', 'reconnecting', 'closed', 'error'])
export type SessionState = z.infer<typeof SessionState>

/** The core protocol's error record, as windows get it. */
export const WireError = z.object({
  code: z.int(),
  kind: z.string().min(1),
  message: z.string(),
  details: z.record(z.string(), z.unknown()).optional(),
})
export type WireError = z.infer<typeof WireError>
