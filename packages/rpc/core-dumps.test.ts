/*
 * Starts each program with a preloaded module that prints the process's own dump filter, and
 * expects every bit of it to be cleared.
 */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../test/system/folder.ts'

/**
 * Reads the filter only at exit, when the program has had its chance to change it.
 */
const SHOW_AT_EXIT = `data:text/javascript,import { readFileSync } from 'node:fs';
  process.on('exit', () => console.log('dumped: ' + readFileSync('/proc/self/coredump_filter')))`

/** Both end immediately: the first refuses its argument, the second its configuration. */
test.runIf(process.platform === 'linux').each([['app/main/main.ts', '--smoke-test=unknown'], ['server/main.ts']])(
  'a core dump of %s has no memory in it',
  (...args) => {
    const env = { XDG_CACHE_HOME: temporaryFolder(), VELMARCH_SERVER_PORT: 'none' }
    const { stdout } = spawnSync(process.execPath, ['--import', SHOW_AT_EXIT, ...args], {
      env,
      encoding: 'utf8',
      timeout: 20_000,
    })
    // Linux prints the filter as eight hexadecimal digits.
    expect(stdout).toContain('dumped: 00000000')
  },
)
