import { z } from 'zod'
import { type InvokeTable, Nothing } from '../conventions.ts'
import { CliScopeView, CliTokenView } from '../views/cli.ts'

/** The link with the command-line tool. */
export const cliInvokes = {
  'cli.tokens.list': { in: Nothing, out: z.array(CliTokenView) },
  'cli.tokens.create': {
    in: z.object({
      name: z.string(),
      scopes: z.array(CliScopeView),
      ttlMs: z.number(),
      folder: z.string().optional(),
    }),
    /** The token itself is told this once. */
    out: z.object({ token: z.string(), view: CliTokenView }),
  },
  'cli.tokens.revoke': { in: z.object({ id: z.string() }), out: Nothing },
  'cli.status': {
    in: Nothing,
    out: z.object({
      endpoint: z.string().nullable(),
      command: z.string().nullable(),
      error: z.string().nullable(),
      defaultFolder: z.string(),
    }),
  },
  /** The hosts that the tool asked to open. Taking them leaves none for the next window that asks. */
  'cli.take': { in: Nothing, out: z.array(z.object({ id: z.string(), label: z.string() })) },
} satisfies InvokeTable
