import { z } from 'zod'
import { CLI_SCOPES } from '#core-model/settings/cli-tokens'

export const CliScopeView = z.enum(CLI_SCOPES)
export type CliScopeView = z.infer<typeof CliScopeView>

export const CliTokenView = z.object({
  id: z.string(),
  name: z.string(),
  scopes: z.array(CliScopeView),
  createdAt: z.number(),
  expiresAt: z.number(),
  lastUsedAt: z.number().nullable(),
  /** The folder that files are copied to and from, if the token allows that. */
  folder: z.string().nullable(),
  expired: z.boolean(),
})
export type CliTokenView = z.infer<typeof CliTokenView>
