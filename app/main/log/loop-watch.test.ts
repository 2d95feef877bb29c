import { performance } from 'node:perf_hooks'
import { setImmediate as turn, setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { watchLog } from '../../../test/system/log.ts'
import { LOOP_DELAY_MS, LoopWatch } from './loop-watch.ts'

test('work that holds the loop up is named, also when it has waited first', async () => {
  const records = watchLog()
  const watch = new LoopWatch()
  onTestFinished(watch.start())

  await watch.track('entities.list', async () => {
    await turn()
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2 * LOOP_DELAY_MS)
  })
  await expect
    .poll(() => records.map(({ attrs }) => attrs))
    .toContainEqual(expect.objectContaining({ causes: 'entities.list' }))
})

test('the watch does not wake an idle loop', async () => {
  onTestFinished(new LoopWatch().start())
  const turns = () => performance.nodeTiming.uvMetricsInfo.loopCount
  const before = turns()
  await delay(1000)
  // A few are the test runner's.
  expect(turns() - before).toBeLessThan(20)
})
