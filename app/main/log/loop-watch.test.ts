/*
 * Checks LoopWatch against real event loops: that it names the task which blocked, costs an idle
 * process next to nothing, and does not take a wait for work after a signal. The last two run in a
 * child process and judge by what it prints.
 */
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
    // Moves the blocking part to a later turn, where the task is still running and must still be
    // named.
    await turn()
    // Nothing changes the value or wakes the thread, so it stands still for the full 100 ms, twice
    // the limit.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2 * LOOP_DELAY_MS)
  })
  await expect
    .poll(() => records.map(({ attrs }) => attrs))
    .toContainEqual(expect.objectContaining({ causes: 'entities.list' }))
})

/** In a separate process, because timers left by other tests would wake this one. */
async function printedBy(program: string): Promise<string> {
  const source = `import { LoopWatch } from '${new URL('loop-watch.ts', import.meta.url).href}'\n${program}`
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', source])
  return stdout
}

test('the watch does not wake an idle event loop', async () => {
  const turns = await printedBy(`
    new LoopWatch(() => {}).start()
    const turns = () => performance.nodeTiming.uvMetricsInfo.loopCount
    const before = turns()
    setTimeout(() => process.stdout.write(String(turns() - before)), 1000)`)
  // An immediate that kept the loop awake would cause far more turns than this within the second.
  expect(Number.parseInt(turns)).toBeLessThan(20)
})

test('after a signal, work counts but not the wait before it', async () => {
  const reported = await printedBy(`
    import { spawn } from 'node:child_process'
    new LoopWatch(({ attrs }) => console.log(attrs.ms < 300 ? 'work' : 'wait')).start()
    // By processor time, which is what counts after a signal.
    const spent = () => {
      const { user, system } = process.threadCpuUsage()
      return (user + system) / 1000
    }
    const work = () => {
      for (const end = spent() + 150; spent() < end; );
    }
    const signals = 'for signal in CHLD TERM HUP; do sleep 0.3; kill -s $signal "$0"; done'
    spawn('sh', ['-c', signals, process.pid]).on('exit', work)`)
  // Each signal follows a sleep of 300 ms, which would print 'wait' if it counted. Only the 150 ms
  // of processor time after the shell exits exceed the limit, hence a single line.
  expect(reported).toBe('work\n')
})
