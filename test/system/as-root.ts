import { test } from 'vitest'

/**
 * For tests that need their own accounts, passwords or networks. They are skipped for other users, and listed at the
 * end of the run.
 */
export const asRoot: ReturnType<typeof test.runIf> = test.runIf(process.getuid?.() === 0)
