/*
 * Runs real `sh` processes through one pool and tells them apart by `$PPID`, which in a script is
 * the pid of the pooled shell that started it. The steps build on each other: each leaves the pool
 * in the state that the next one needs.
 */
import { spawn } from 'node:child_process'
import { expect, test, vi } from 'vitest'
import { eventually } from '../../test/core/sessions.ts'
import { isAlive } from '../../test/system/processes.ts'
import { LocalShells } from './local-shells.ts'

test('local scripts share a shell that starts theirs; one that hangs ends with it, and so does an idle one', async () => {
  // Detached, so that the shell leads its own process group and can be killed with its scripts.
  const shells = new LocalShells(() => spawn('sh', { detached: true, stdio: ['pipe', 'pipe', 'ignore'] }))
  const life = new AbortController()
  const run = (script: string, timeoutMs = 60_000) =>
    shells.runScript(script, { timeoutMs, maxBytes: 70_000, signal: life.signal })

  const first = await run('echo $PPID')
  // Exactly 70,000 bytes are not truncated. The 137 is 128 + 9: only the inner shell died, so the
  // pool keeps the outer one.
  for (const [script, stdout, exitCode, truncated] of [
    ['echo $PPID', first.stdout, 0, false],
    ['printf "no line end"; exit 3', 'no line end', 3, false],
    ['printf "%70000d" 1', '1'.padStart(70_000), 0, false],
    ['printf "%200000d" 1', ' '.repeat(70_000), 0, true],
    ['cat; kill -9 $$', '', 137, false],
  ] as const)
    expect(await run(script)).toEqual({ stdout, exitCode, truncated })

  expect(await run('sleep 1000', 200)).toMatchObject({ exitCode: null })
  expect(isAlive(Number(first.stdout))).toBe(false)
  const idle = await run('echo $PPID')
  process.kill(Number(idle.stdout), 'SIGKILL')
  // From then on, Node.js knows of its end as well.
  await vi.waitFor(() => expect(() => process.kill(Number(idle.stdout), 0)).toThrow('ESRCH'), 20_000)
  const [one, two] = await Promise.all([run('echo $PPID'), run('echo $PPID')])
  expect([one.exitCode, two.exitCode]).toEqual([0, 0])
  expect(one.stdout).not.toBe(two.stdout)
  // The abort listener outlasts each run, so it also reaches idle shells.
  life.abort()
  await eventually(() => !isAlive(Number(one.stdout)) && !isAlive(Number(two.stdout)))
})
