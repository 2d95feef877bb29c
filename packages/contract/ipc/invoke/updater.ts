/*
 * Declares the update check, which needs no input and returns its result.
 */
import { type InvokeTable, Nothing } from '../conventions.ts'
import { UpdateCheckResult } from '../views/updater.ts'

export const updaterInvokes = {
  'updater.check': { in: Nothing, out: UpdateCheckResult },
} satisfies InvokeTable
