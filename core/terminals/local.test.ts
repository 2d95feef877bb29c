/*
 * Opens real programs in local terminals through a running core, and checks their size,
 * environment, exit, inherited descriptors and flow of data. All tests share one core, but each
 * opens its own terminals. Input is written to a stream, and output is awaited as text or counted
 * in bytes. The two tests with slow readers return a promise for each chunk, which tells the
 * stream when that chunk was dealt with.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { readStream, startCore } from '../../test/core/core.ts'

let core: CoreClient
beforeAll(async () => void (core = await startCore()))
afterAll(() => core.close())

const SIZE = { cols: 80, rows: 24, termType: 'xterm-256color' }

test('a local shell runs', async () => {
  const { sid } = await core.methods['pty.open']({ ...SIZE, shell: 'sh', cwd: '/tmp', env: { GREETING: 'hi' } })
  const stream = core.stream(sid)
  const { until } = readStream(stream)
  // The terminal echoes this line too, but with the variables unexpanded, so only the shell's real
  // output matches below.
  stream.write('echo "<$TERM $GREETING $PWD $(stty size)>"\n')
  await until('<xterm-256color hi /tmp 24 80>')
  await stream.resize(100, 30)
  stream.write('echo "<$(stty size)>"; exit 3\n')
  // `stty size` prints rows before columns, the reverse of the arguments of `resize`.
  await until('<30 100>')
  await expect(stream.exited).resolves.toEqual({ reason: 'exited', exitCode: 3 })
  // The stream's id is forgotten once its program has exited.
  await expect(core.methods['stream.close']({ sid })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('neither a later terminal nor a ProxyCommand inherits the earlier terminals', async () => {
  const earlier = await core.methods['pty.open']({ ...SIZE, shell: '/bin/sh' })
  // Counts the terminal masters among the descriptors that `ls` inherited from its shell. A leaked
  // one from the earlier terminal would give at least 1.
  const count = 'echo "<$(ls -l /proc/self/fd | grep -c ptmx)>" >&2; exit 1'
  const { sid } = await core.methods['pty.open']({ ...SIZE, shell: '/bin/sh', args: ['-c', count] })
  expect(await readStream(core.stream(sid)).until('>')).toContain('<0>')
  const hop = { label: 'none', endpoint: { host: 'none', port: 22 }, auth: { username: 'ann', allowPrompt: false } }
  // The failed command's error output becomes part of the error's message, which is how the count
  // gets here.
  await expect(core.methods['conn.open']({ hops: [hop], proxyCommand: `sh -c '${count}'` })).rejects.toThrow('<0>')
  await core.stream(earlier.sid).close()
})

test('closing a terminal ends its program', async () => {
  const { sid } = await core.methods['pty.open']({ ...SIZE, shell: '/bin/sh', args: ['-c', 'echo here; sleep 60'] })
  const stream = core.stream(sid)
  // Waits until the program surely runs, so that the close does not hit a terminal that is still
  // starting.
  await readStream(stream).until('here')
  await stream.close()
  await expect(stream.exited).resolves.toEqual({ reason: 'exited', signal: 'SIGHUP' })
})

test('a reader that shows output slowly gets less of it in advance', async () => {
  const { sid } = await core.methods['pty.open']({
    ...SIZE,
    shell: '/bin/sh',
    args: ['-c', 'head -c 5000000 /dev/zero'],
  })
  const stream = core.stream(sid)
  // `bytes` have arrived, `shown` were dealt with, and `mostAhead` is the largest gap between the
  // two in the last million bytes.
  let [bytes, shown, mostAhead] = [0, 0, 0]
  let showing: Promise<unknown> = Promise.resolve()
  stream.onData((chunk) => {
    bytes += chunk.length
    // The first window is large: nothing is known of the reader yet.
    if (bytes > 4_000_000) mostAhead = Math.max(mostAhead, bytes - shown)
    // The chunks queue up behind each other at 40 ms each, as in a display that cannot keep up.
    showing = showing.then(() => delay(40)).then(() => (shown += chunk.length))
    return showing
  })
  await stream.exited
  expect(bytes).toBe(5_000_000)
  expect(mostAhead).toBeLessThan(2_500_000)
})

test('a slow reader holds the program back and loses nothing after its end', async () => {
  const lines = 'head -c 6000000 /dev/zero | tr "\\0" x; echo end'
  const { sid } = await core.methods['pty.open']({ ...SIZE, shell: '/bin/sh', args: ['-c', lines] })
  const stream = core.stream(sid)
  let [bytes, text] = [0, '']
  // Every chunk returns this one promise, so the reader confirms nothing until it resolves.
  const resume = Promise.withResolvers<void>()
  stream.onData((chunk) => {
    bytes += chunk.length
    text = (text + String(chunk)).slice(-10)
    return resume.promise
  })
  await expect.poll(() => bytes).toBeGreaterThan(100_000)
  // Each reply takes a turn of the event loop, in which the core could have sent more.
  for (let turn = 0; turn < 200; turn++) await stream.resize(80, 24)
  // Well below the 6,000,005 bytes that the program has to send, so it must be waiting.
  expect(bytes).toBeLessThan(3_500_000)
  resume.resolve()
  await expect(stream.exited).resolves.toEqual({ reason: 'exited', exitCode: 0 })
  // The terminal turns the final newline into two characters: 6,000,000 + "end" + "\r\n" gives
  // 6,000,005. The last ten characters are then five x and those five.
  expect([bytes, text]).toEqual([6_000_005, 'xxxxxend\r\n'])
})

test('a shell that cannot be started is refused with its reason', async () => {
  const open = core.methods['pty.open']
  // A missing folder, a file, and a name of 400 characters, more than file systems usually allow.
  for (const cwd of ['/nowhere', '/bin/sh', `/${'too long'.repeat(50)}`]) {
    await expect(open({ ...SIZE, cwd })).rejects.toMatchObject({ details: { field: 'cwd' } })
  }
  // The program exists but is not among the listed shells. The same path is accepted below without
  // `detectedOnly`.
  await expect(open({ ...SIZE, shell: '/bin/true', detectedOnly: true })).rejects.toMatchObject({
    code: 'INVALID_PARAMS',
    details: { field: 'shell' },
  })
  const { sid } = await open({ ...SIZE, shell: '/bin/true' })
  await expect(core.stream(sid).exited).resolves.toEqual({ reason: 'exited', exitCode: 0 })
})

test('a paste that is larger than one protocol message arrives complete', async () => {
  // Without raw mode the terminal would hold back input that has no line end. "ready" shows that
  // the mode is set before the paste starts.
  const count = 'stty raw -echo; echo ready; echo "<$(head -c 7000000 | wc -c)>"'
  const { sid } = await core.methods['pty.open']({ ...SIZE, shell: '/bin/sh', args: ['-c', count] })
  const stream = core.stream(sid)
  const { until } = readStream(stream)
  await until('ready')
  stream.write('x'.repeat(7_000_000))
  await until('<7000000>')
})
