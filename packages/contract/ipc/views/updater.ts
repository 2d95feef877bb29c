import { z } from 'zod'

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
