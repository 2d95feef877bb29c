import { z } from 'zod'

/** What a program may do with a token; "read-only" narrows the others. */
export const CliScopeView = z.enum(['hosts', 'connect', 'run', 'sftp', 'read-only'])
export type CliScopeView = z.infer<typeof CliScopeView>

export const CliTokenView = z.object({
  id: z.string(),
  name: z.string(),
  scopes: z.array(CliScopeView),
  createdAt: z.number(),
  expiresAt: z.number(),
  lastUsedAt: z.number().nullable(),
  /** Where files are copied to and from, for a token that copies files. */
  folder: z.string().nullable(),
  expired: z.boolean(),
})
export type CliTokenView = z.infer<typeof CliTokenView>
