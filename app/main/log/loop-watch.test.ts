import { execFile } from 'node:child_process'
import { setImmediate as turn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import type { LogRecord } from '#core-model/logger'
import { LOOP_DELAY_MS, LoopWatch } from './loop-watch.ts'

test('tasks that block the event loop are named, even after an initial wait', async () => {
  const records: LogRecord[] = []
  const watch = new LoopWatch((record) => records.push(record))
  onTestFinished(watch.start())

  await watch.track('entities.list', async () => {
    await turn()
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2 * LOOP_DELAY_MS)
  })
  await expect
    .poll(() => records.map(({ attrs }) => attrs))
    .toContainEqual(expect.objectContaining({ causes: 'entities.list' }))
})

test('the watch does not wake an idle event loop', async () => {
  // In a separate process, because timers left by other tests would wake this one.
  const program = `
    import { LoopWatch } from '${new URL('loop-watch.ts', import.meta.url).href}'
    new LoopWatch(() => {}).start()
    const turns = () => performance.nodeTiming.uvMetricsInfo.loopCount
    const before = turns()
    setTimeout(() => process.stdout.write(String(turns() - before)), 1000)`
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', program])
  expect(Number.parseInt(stdout)).toBeLessThan(20)
})
