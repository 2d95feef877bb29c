/*
 * Runs each program twice, once with an empty cache folder and once with one that everybody can
 * write to, then counts what was stored.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../test/system/folder.ts'

/** Both programs end immediately: the first refuses its argument, the second has no input. */
const PROGRAMS = [['app/main/main.ts', '--smoke-test=unknown'], ['core/main.ts']]

test.each(PROGRAMS)('%s stores compiled code only where no other user can write', (...args) => {
  const [TMPDIR, own, open] = [temporaryFolder(), temporaryFolder(), temporaryFolder()]
  mkdirSync(join(open, 'velmarch'))
  // A separate step, because the umask would remove write bits from a mode given to `mkdirSync`.
  chmodSync(join(open, 'velmarch'), 0o777)
  for (const XDG_CACHE_HOME of [own, open]) spawnSync(process.execPath, args, { env: { TMPDIR, XDG_CACHE_HOME } })
  // One entry is expected only in the folder that the program created itself.
  const cached = [TMPDIR, join(own, 'velmarch'), join(open, 'velmarch')].map((folder) => readdirSync(folder).length)
  expect(cached).toEqual([0, 1, 0])
})
