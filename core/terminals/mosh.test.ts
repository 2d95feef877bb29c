/*
 * Starts mosh sessions on a local SSH server and checks how they begin, fail and end. The core and
 * the server are shared, while each session test opens its own connection. Detection is also tried
 * with a fake client that hangs.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { hopTo, readStream, startCore } from '../../test/core/core.ts'
import { temporaryFolder } from '../../test/system/folder.ts'
import { isAlive } from '../../test/system/processes.ts'
import { type SshServer, startSshServer } from '../../test/servers/sshd.ts'

let core: CoreClient
let server: SshServer
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer()])
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
})
afterAll(async () => {
  core.close()
  await server.stop()
})

test('a mosh session outlives its SSH connection, and leaves no server behind', async () => {
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)] })
  const { sid } = await core.methods['mosh.open']({ connId, cols: 80, rows: 24, portRange: '61100:61900' })
  const stream = core.stream(sid)
  const { until } = readStream(stream)
  // "2004h" turns bracketed paste on, a sign that the session is up. "1049h" would be the switch
  // to the alternate screen.
  expect(await until('2004h')).not.toContain('1049h')
  // The shell calculates the 42, so the echo of the typed line cannot match. Its parent process is
  // the mosh server, whose end is checked last.
  stream.write('echo "<$((6*7)) $PPID>"\n')
  const [, pid] = /<42 (\d+)>/.exec(await until(/<42 \d+>/))!
  await core.methods['conn.close']({ connId })
  // An answer now can only come over mosh's own UDP channel.
  stream.write('echo "<$((7*7))>"\n')
  await until('<49>')
  await stream.close()
  await stream.exited
  await expect.poll(() => isAlive(Number(pid))).toBe(false)
})

test('the reason why mosh cannot start is reported', async () => {
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)] })
  const open = core.methods['mosh.open']
  const size = { connId, cols: 80, rows: 24 }
  await expect(open({ ...size, clientPath: '/none' })).rejects.toMatchObject({ code: 'MOSH_CLIENT_MISSING' })
  // Not of the form "number" or "number:number", so it is refused before the host runs anything.
  await expect(open({ ...size, portRange: '1;id' })).rejects.toMatchObject({ details: { field: 'portRange' } })
  await expect(open({ ...size, serverCommand: 'no-mosh-here' })).rejects.toMatchObject({
    code: 'MOSH_BOOTSTRAP_FAILED',
    message: expect.stringContaining('not found'),
  })
  await expect(core.methods['mosh.detect']({})).resolves.toMatchObject({
    available: true,
    version: expect.stringMatching(/^\d/),
  })
})

test('a client that never prints its version is killed', async () => {
  const clientPath = join(temporaryFolder(), 'mosh-client')
  // Ignores SIGTERM, which `exec` passes on to `sleep` along with the process id in the file. Only
  // SIGKILL can end it.
  writeFileSync(clientPath, '#!/bin/sh\ntrap "" TERM; echo $$ > "$0.pid"; exec sleep 60\n', { mode: 0o755 })
  expect(await core.methods['mosh.detect']({ clientPath })).toEqual({ available: false })
  await expect.poll(() => isAlive(Number(readFileSync(`${clientPath}.pid`, 'utf8')))).toBe(false)
})
