/*
 * Describes two calls without input: opening the log folder and fetching diagnostics text.
 */
import { z } from 'zod'
import { type InvokeTable, Nothing } from '../conventions.ts'

export const diagnosticsInvokes = {
  'log.openFolder': { in: Nothing, out: Nothing },
  'diagnostics.get': { in: Nothing, out: z.object({ text: z.string() }) },
} satisfies InvokeTable
