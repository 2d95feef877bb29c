import { expect, test } from 'vitest'
import { MINUTE_MS } from '#core-model/expiry'
import { localCompletionExec } from './exec.ts'
import { Lookups } from './lookups.ts'
import { userProbe } from './probes.ts'

test('a host that was too busy to say whether it has a shell is asked again', async () => {
  let now = 0
  const answers = [null, localCompletionExec('linux')]
  const lookups = new Lookups(
    async () => answers.shift() ?? null,
    () => now,
  )
  await lookups.ask(userProbe)
  expect(lookups.known(userProbe)).toBeNull()
  now += MINUTE_MS
  await lookups.ask(userProbe)
  expect(lookups.known(userProbe)).toContain('root')
  lookups.dispose()
})
