import { test } from 'vitest'

/** For what needs accounts, passwords or networks of its own. Anybody else's run leaves it out, and names it at its end. */
export const asRoot: ReturnType<typeof test.runIf> = test.runIf(process.getuid?.() === 0)
