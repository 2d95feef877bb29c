import { z } from 'zod'
import { type InvokeTable, Nothing } from '../conventions.ts'
import { CliScopeView, CliTokenView } from '../views/cli.ts'

/** The connection with the command line tool. */
export const cliInvokes = {
  'cli.tokens.list': { in: Nothing, out: z.array(CliTokenView) },
  'cli.tokens.create': {
    in: z.object({
      name: z.string(),
      scopes: z.array(CliScopeView),
      ttlMs: z.number(),
      folder: z.string().optional(),
    }),
    /** The token itself is returned only here. */
    out: z.object({ token: z.string(), view: CliTokenView }),
  },
  'cli.tokens.revoke': { in: z.object({ id: z.string() }), out: Nothing },
  'cli.status': {
    in: Nothing,
    out: z.object({
      endpoint: z.string().nullable(),
      command: z.string().nullable(),
      isInstalled: z.boolean(),
      error: z.string().nullable(),
      defaultFolder: z.string(),
    }),
  },
  /** The hosts that the command line tool asked to open. Each is returned to only one window. */
  'cli.take': { in: Nothing, out: z.array(z.object({ id: z.string(), label: z.string() })) },
} satisfies InvokeTable
