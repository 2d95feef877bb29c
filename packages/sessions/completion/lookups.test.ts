/*
 * Checks how long `Lookups` keeps an answer, with a clock that moves only when a test changes
 * `now`: failures must not stick, and passing answers must expire early.
 */
import { expect, test } from 'vitest'
import { MINUTE_MS } from '#core-model/expiry'
import { localCompletionExec } from './exec.ts'
import { foregroundProbe } from './folder.ts'
import { Lookups } from './lookups.ts'
import { ANSWER_MARK, userProbe } from './probes.ts'

test('a host that was too busy to say whether it has a shell is asked again', async () => {
  let now = 0
  // The first lookup uses up the null, which is not kept as the exec, so the second opens a real
  // one.
  const answers = [null, localCompletionExec('linux')]
  const lookups = new Lookups(
    async () => answers.shift() ?? null,
    () => now,
  )
  await lookups.ask(userProbe)
  // Null is the cached failure; undefined would mean no answer.
  expect(lookups.known(userProbe)).toBeNull()
  now += MINUTE_MS
  await lookups.ask(userProbe)
  expect(lookups.known(userProbe)).toContain('root')
  lookups.dispose()
})

test.each([
  ['own', true],
  ['other', false],
])('while people type ahead, the answer that an %s shell reads the terminal lasts: %s', async (shell, lasts) => {
  let now = 0
  const runScript = async () => ({ stdout: `${ANSWER_MARK}${shell}\n`, exitCode: 0, truncated: false })
  const lookups = new Lookups(
    async () => ({ runScript }),
    () => now,
  )
  const probe = foregroundProbe(undefined)
  await lookups.ask(probe)
  expect(lookups.known(probe)).toMatchObject({ isOwnShell: lasts })
  // Past the 1000 ms of a passing answer, but within the 10,000 ms of other short ones.
  now += 2000
  expect(lookups.known(probe) !== undefined).toBe(lasts)
})
