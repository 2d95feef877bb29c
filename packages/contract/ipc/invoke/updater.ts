import { z } from 'zod'
import { type InvokeTable, Nothing } from '../conventions.ts'

export const UpdateCheckResult = z.object({
  status: z.enum(['disabled', 'up-to-date', 'available', 'error']),
  currentVersion: z.string(),
  /** Without a leading "v". */
  latestVersion: z.string().optional(),
  url: z.string().optional(),
  notes: z.string().optional(),
  error: z.string().optional(),
})
export type UpdateCheckResult = z.infer<typeof UpdateCheckResult>

export const updaterInvokes = {
  'updater.check': { in: Nothing, out: UpdateCheckResult },
} satisfies InvokeTable
