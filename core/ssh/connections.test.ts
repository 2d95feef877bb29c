import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { hopTo, readStream, startCore } from '../../test/core.ts'
import { type SshServer, startSshServer, TEST_PASSWORD } from '../../test/sshd.ts'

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

const SIZE = { cols: 80, rows: 24, termType: 'xterm' }

test('a shell, and the end of its connection', async () => {
  const { connId, serverVersion, hops } = await core.methods['conn.open']({ hops: [hopTo(server)] })
  expect(serverVersion).toMatch(/^SSH-2.0-OpenSSH_/)
  expect(hops).toMatchObject([{ label: 'test', auth: 'publickey' }])
  const { sid } = await core.methods['shell.open']({ connId, ...SIZE, env: { LC_ONE: '1', LC_TWO: '2' } })
  const stream = core.stream(sid)
  const { until } = readStream(stream)
  await expect(core.methods['conn.close']({ connId })).rejects.toMatchObject({ code: 'IN_USE' })
  await stream.resize(100, 30)
  stream.write('echo "<$TERM $(stty size)>"; exit 3\n')
  await until('<xterm 30 100>')
  await expect(stream.exited).resolves.toEqual({ reason: 'exited', exitCode: 3 })
  await core.methods['conn.close']({ connId })
  await expect(core.methods['conn.close']({ connId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('a password that is saved, and one that is asked for', async () => {
  const { username } = server
  const saved = { ...hopTo(server), auth: { username, password: TEST_PASSWORD, allowPrompt: false } }
  const first = await core.methods['conn.open']({ hops: [saved] })
  expect(first.hops).toMatchObject([{ auth: 'password', savedPassword: true }])

  const answers = ['wrong', TEST_PASSWORD]
  core.setReverseHandler('auth.prompt', ({ prompts }) => ({ answers: prompts.map(() => answers.shift()!) }))
  const asked = { ...hopTo(server), auth: { username, allowPrompt: true } }
  const second = await core.methods['conn.open']({ hops: [asked] })
  expect([answers, second.hops[0]!.savedPassword]).toEqual([[], undefined])

  core.setReverseHandler('auth.prompt', () => ({ cancel: true }))
  await expect(core.methods['conn.open']({ hops: [asked] })).rejects.toMatchObject({ code: 'AUTH_CANCELLED' })
  const refused = { ...saved, auth: { ...saved.auth, password: 'wrong' } }
  await expect(core.methods['conn.open']({ hops: [refused] })).rejects.toMatchObject({
    code: 'AUTH_FAILED',
    details: { hop: 0, methodsTried: ['keyboard-interactive', 'password'], serverMethods: expect.any(Array) },
  })
  for (const { connId } of [first, second]) await core.methods['conn.close']({ connId })
})

test('a command', async () => {
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)] })
  const run = core.methods['exec.run']
  await expect(run({ connId, command: 'cat; echo oops >&2; exit 5', stdin: btoa('in') })).resolves.toEqual({
    stdout: btoa('in'),
    stderr: btoa('oops\n'),
    exitCode: 5,
    truncated: false,
  })
  await expect(run({ connId, command: 'echo 123456', maxOutputBytes: 3 })).resolves.toMatchObject({
    stdout: btoa('123'),
    truncated: true,
  })
  await expect(run({ connId, command: 'echo $$; exec sleep 60', timeoutMs: 300 })).resolves.toMatchObject({
    exitCode: null,
  })
  await core.methods['conn.close']({ connId })
})

test('a connection that breaks ends its terminals, and says so', async () => {
  const sockets: Socket[] = []
  const relay = createServer((socket) => {
    const target = connect(server.port, '127.0.0.1')
    sockets.push(socket, target)
    socket.pipe(target).pipe(socket)
    for (const end of [socket, target]) end.on('error', () => {})
  })
  await new Promise<void>((resolve) => relay.listen(0, '127.0.0.1', resolve))
  const { port } = relay.address() as AddressInfo
  const hop = { ...hopTo(server), endpoint: { host: '127.0.0.1', port } }
  const cut = {
    torn: () => sockets.forEach((end) => end.destroy()),
    silent: () => sockets.forEach((end) => end.pause()),
  }
  for (const act of Object.values(cut)) {
    const { connId } = await core.methods['conn.open']({ hops: [hop], keepalive: { intervalSec: 1, countMax: 0 } })
    const { sid } = await core.methods['shell.open']({ connId, ...SIZE })
    const closed = new Promise((resolve) => {
      const stop = core.onNotification('conn.state', (note) => {
        if (note.connId !== connId || note.state !== 'closed') return
        stop()
        resolve(note.error)
      })
    })
    act()
    await expect(closed).resolves.toMatchObject({ kind: 'CONNECTION_LOST' })
    await expect(core.stream(sid).exited).resolves.toMatchObject({ reason: 'connection-lost' })
  }
  for (const socket of sockets) socket.destroy()
  relay.close()
})
