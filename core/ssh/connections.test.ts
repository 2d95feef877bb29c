/*
 * Exercises connections, terminals and commands end to end, by calling a running core over RPC and
 * letting it log in to SSH servers started for the tests. One core and one server are shared, and
 * tests that need another configuration start their own. To provoke failures, small TCP servers
 * stand in as relays or proxies between the two. Tests close what they open, since connections and
 * reverse handlers on the shared core outlive a single test.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { connectTo, hopTo, readStream, startCore } from '../../test/core/core.ts'
import { type SshServer, startSshServer, TEST_PASSWORD } from '../../test/servers/sshd.ts'
import { asRoot } from '../../test/system/as-root.ts'
import { temporaryFolder } from '../../test/system/folder.ts'

let core: CoreClient
let server: SshServer
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer()])
  // Stays in place for all tests on this core, so that no login stops at an unknown host key.
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
})
afterAll(async () => {
  core.close()
  await server.stop()
})

const SIZE = { cols: 80, rows: 24, termType: 'xterm' }

test('a shell runs, and keeps its connection from being closed', async () => {
  const { connId, serverVersion, hops } = await core.methods['conn.open']({ hops: [hopTo(server)] })
  expect(serverVersion).toMatch(/^SSH-2.0-OpenSSH_/)
  expect(hops).toMatchObject([{ label: 'test', auth: 'publickey' }])
  const { sid } = await core.methods['shell.open']({ connId, ...SIZE, env: { LC_ONE: '1', LC_TWO: '2' } })
  const stream = core.stream(sid)
  const { until } = readStream(stream)
  // The open shell counts as a channel, so a close without force is refused. Once the shell has
  // exited, the same call succeeds.
  await expect(core.methods['conn.close']({ connId })).rejects.toMatchObject({ code: 'IN_USE' })
  await stream.resize(100, 30)
  stream.write('echo "<$TERM $(stty size)>"; exit 3\n')
  // The echoed input still has the unexpanded variables, so only the shell's output can match.
  // stty prints rows before columns, hence 30 100 after a resize to 100 by 30.
  await until('<xterm 30 100>')
  await expect(stream.exited).resolves.toEqual({ reason: 'exited', exitCode: 3 })
  await core.methods['conn.close']({ connId })
  await expect(core.methods['conn.close']({ connId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('what a server says before a quick login can be read in the first terminal', async () => {
  const notice = join(temporaryFolder(), 'notice')
  // The colour sequence must vanish, while the blank line and the indentation survive. Each line
  // feed is expected as a carriage return and line feed, as a terminal needs it.
  writeFileSync(notice, 'Closed\x1b[31m for maintenance\n\n  until Monday\n')
  const server = await startSshServer({ config: [`Banner ${notice}`] })
  onTestFinished(server.stop)
  const connId = await connectTo(core, server)
  const firstOutput = async (): Promise<string> => {
    const { sid } = await core.methods['shell.open']({ connId, ...SIZE })
    return readStream(core.stream(sid)).until(/./)
  }
  expect(await firstOutput()).toMatch(/^Closed for maintenance\r\n\r\n  until Monday\r\n/)
  // The notice belongs to the connection's first terminal, so a second one on the same connection
  // starts without it.
  expect(await firstOutput()).not.toContain('Closed')
})

asRoot('letters with accents reach bash on a host that sets no language', async () => {
  const [own, bash] = await Promise.all([
    startCore({ LANG: 'C.UTF-8' }),
    startSshServer({ shell: '/bin/bash', config: ['AcceptEnv LANG'] }),
  ])
  onTestFinished(() => {
    own.close()
    return bash.stop()
  })
  own.setReverseHandler('hostkey.verify', () => ({ accept: true }))
  const { connId } = await own.methods['conn.open']({ hops: [hopTo(bash)] })
  const { sid } = await own.methods['shell.open']({ connId, ...SIZE })
  const stream = own.stream(sid)
  const { until } = readStream(stream)
  // Wait for the prompt, so that bash is already editing a line when the input arrives.
  await until('$ ')
  // Bash takes several characters at once for a paste.
  stream.write('echo "<f')
  await until('<f')
  stream.write('ü')
  // The class matches any character at all, even a line break, so this waits for some echo without
  // demanding the right one. The last line of the test judges the result.
  await until(/<f[^]/)
  stream.write('r>"\r')
  // The carriage return tells the output from the typed line, where a quotation mark stands before
  // the bracket.
  expect(await until(/\r<.*>/)).toContain('\r<für>')
})

asRoot('a login uses the saved password, or asks for one', async () => {
  const { username } = server
  const saved = { ...hopTo(server), auth: { username, password: TEST_PASSWORD, allowPrompt: false } }
  const first = await core.methods['conn.open']({ hops: [saved] })
  expect(first.hops).toMatchObject([{ auth: 'password', savedPassword: true }])

  const answers = ['wrong', TEST_PASSWORD]
  // Each prompt takes the next answer, so the first attempt fails and the second succeeds.
  core.setReverseHandler('auth.prompt', ({ prompts }) => ({ answers: prompts.map(() => answers.shift()!) }))
  const asked = { ...hopTo(server), auth: { username, allowPrompt: true } }
  const second = await core.methods['conn.open']({ hops: [asked] })
  // An empty list proves that both answers were used. A typed password is not reported as a saved
  // one.
  expect([answers, second.hops[0]!.savedPassword]).toEqual([[], undefined])

  core.setReverseHandler('auth.prompt', () => ({ cancel: true }))
  await expect(core.methods['conn.open']({ hops: [asked] })).rejects.toMatchObject({ code: 'AUTH_CANCELLED' })
  // Prompts are still forbidden here, so a wrong saved password ends in a failure instead of a
  // question.
  const refused = { ...saved, auth: { ...saved.auth, password: 'wrong' } }
  await expect(core.methods['conn.open']({ hops: [refused] })).rejects.toMatchObject({
    code: 'AUTH_FAILED',
    details: { hop: 0, methodsTried: ['keyboard-interactive', 'password'], serverMethods: expect.any(Array) },
  })
  for (const { connId } of [first, second]) await core.methods['conn.close']({ connId })
})

test('a command returns its output and exit code, within its limits', async () => {
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)] })
  const run = core.methods['exec.run']
  // The command can only finish if its input is closed after the given bytes, because cat reads to
  // the end.
  await expect(run({ connId, command: 'cat; echo oops >&2; exit 5', stdin: btoa('in') })).resolves.toEqual({
    stdout: btoa('in'),
    stderr: btoa('oops\n'),
    exitCode: 5,
    truncated: false,
    isReady: true,
  })
  // The output is seven bytes with its line feed, and is cut after three.
  await expect(run({ connId, command: 'echo 123456', maxOutputBytes: 3 })).resolves.toMatchObject({
    stdout: btoa('123'),
    truncated: true,
  })
  // The sleep far outlasts the 300 ms, so there is no exit code to report.
  await expect(run({ connId, command: 'echo $$; exec sleep 60', timeoutMs: 300 })).resolves.toMatchObject({
    exitCode: null,
  })
  await core.methods['conn.close']({ connId })
})

test('a connection that breaks ends its terminals, with the reason', async () => {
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
  // Destroyed sockets are noticed at once. Paused ones stay open but pass nothing on, so only the
  // unanswered keepalive can reveal the loss.
  const cut = {
    torn: () => sockets.forEach((end) => end.destroy()),
    silent: () => sockets.forEach((end) => end.pause()),
  }
  for (const act of Object.values(cut)) {
    const { connId } = await core.methods['conn.open']({ hops: [hop], keepalive: { intervalSec: 1, countMax: 0 } })
    const { sid } = await core.methods['shell.open']({ connId, ...SIZE })
    // Listen before the cut, or the notification could be missed. Other connections report on the
    // same core, hence the comparison of connId.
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
  // Closing the relay only refuses new connections, so the paused sockets have to be destroyed
  // separately.
  for (const socket of sockets) socket.destroy()
  relay.close()
})

asRoot('a connection outlasts the loss of its address, but not another one in its place', async () => {
  // The command is split at spaces and run without a shell, so no argument may contain a space.
  const ip = (command: string) => execFileSync('ip', command.split(' '))
  ip('link add velmarch0 type veth peer name velmarch1')
  onTestFinished(() => void ip('link del velmarch0'))
  ip('link set velmarch1 up')
  ip('link set velmarch0 up')
  ip('addr add 10.99.0.1/24 dev velmarch0')
  // Listens on the address that is taken away later, while its own way to the server runs over the
  // loopback address and is unaffected.
  const relay = createServer((socket) => {
    const target = connect(server.port, '127.0.0.1').on('error', () => {})
    socket
      .on('error', () => {})
      .pipe(target)
      .pipe(socket)
  })
  onTestFinished(() => void relay.close())
  await new Promise<void>((resolve) => relay.listen(0, '10.99.0.1', resolve))
  const endpoint = { host: '10.99.0.1', port: (relay.address() as AddressInfo).port }
  const { connId } = await core.methods['conn.open']({ hops: [{ ...hopTo(server), endpoint }] })
  const stream = core.stream((await core.methods['shell.open']({ connId, ...SIZE })).sid)

  ip('addr del 10.99.0.1/24 dev velmarch0')
  // The address is gone but none has replaced it, so the check must leave the connection alone.
  // The command after the address returns proves that it did.
  await core.methods['conn.check']({})
  ip('addr add 10.99.0.1/24 dev velmarch0')
  await core.methods['exec.run']({ connId, command: 'true' })
  ip('addr del 10.99.0.1/24 dev velmarch0')
  // Now a different address stands in place of the old one, which the next check must treat as a
  // move to another network.
  ip('addr add 10.98.0.1/24 dev velmarch0')
  await core.methods['conn.check']({})
  expect(await stream.exited).toMatchObject({ reason: 'connection-lost', error: { kind: 'CONNECTION_LOST' } })
})

test('a command that exceeds its timeout is abandoned, whatever it leaves unread or running', async () => {
  const connId = await connectTo(core, server)
  // The command never reads these five million bytes, so most of them are still unsent when the
  // time is up.
  const stdin = Buffer.alloc(5_000_000).toString('base64')
  // The loop runs in a session of its own, where a hang-up of the command does not reach it, and
  // -w makes setsid wait for it. It stops by itself once echo can no longer write.
  const command = 'setsid -w sh -c "while echo; do sleep 1; done"'
  expect(await core.methods['exec.run']({ connId, command, stdin, timeoutMs: 2000 })).toMatchObject({ exitCode: null })
  // Without force, this succeeds only if the abandoned command has left no open channel.
  await core.methods['conn.close']({ connId })
})

test('a terminal ends even if its program ignores the hang-up', async () => {
  const connId = await connectTo(core, server)
  const { sid } = await core.methods['shell.open']({ connId, ...SIZE })
  const stream = core.stream(sid)
  // An ignored signal stays ignored across exec, and exec keeps the process number. The printed
  // number is therefore that of a sleep which survives the hang-up.
  stream.write('trap "" HUP; echo "<$$>"; exec sleep 600\n')
  const [, pid] = /<(\d+)>/.exec(await readStream(stream).until(/<\d+>/))!
  // The server runs on this machine, so the leftover sleep can be ended directly.
  onTestFinished(() => void process.kill(Number(pid)))
  await stream.close()
  expect(await stream.exited).toEqual({ reason: 'closed' })
  await core.methods['conn.close']({ connId })
})

test('a SOCKS5 proxy gets an IPv6 address in binary, because not every proxy parses one given as a name', async () => {
  let request = ''
  const proxy = createServer((socket) => {
    // The first data is the greeting, answered with "no authentication". The second is the request
    // itself, which is recorded before the proxy hangs up, so the opening has to fail.
    socket.once('data', () => {
      socket.once('data', (bytes) => {
        request = bytes.toString('hex')
        socket.end()
      })
      socket.write('\x05\0')
    })
  })
  onTestFinished(() => void proxy.close())
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  const { port } = proxy.address() as AddressInfo
  const hops = [{ ...hopTo(server), endpoint: { host: '2001:db8::1', port: 22 } }]
  const opening = core.methods['conn.open']({ hops, proxy: { type: 'socks5', host: '127.0.0.1', port } })
  await expect(opening).rejects.toMatchObject({ code: 'PROXY_FAILED' })
  // Version 5, connect, a reserved zero and address type 4, then the 16 bytes of the address and
  // port 22 as 0016.
  expect(request).toBe('05010004' + '20010db8000000000000000000000001' + '0016')
})

// An answer to the greeting has two bytes, so the second proxy leaves the core waiting for the
// other one.
test.each([
  ['says nothing', ''],
  ['stops in mid-answer', '\x05'],
])('a proxy that %s times out', async (_, answer) => {
  const proxy = createServer((socket) =>
    socket
      .on('error', () => {})
      .resume()
      .write(answer),
  )
  onTestFinished(() => void proxy.close())
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  // The limit has to cover the talk with the proxy too, not just the TCP connection, which
  // succeeds here.
  const spec = { hops: [hopTo(server)], connectTimeoutMs: 300 }
  const { port } = proxy.address() as AddressInfo
  const opening = core.methods['conn.open']({ ...spec, proxy: { type: 'socks5', host: '127.0.0.1', port } })
  await expect(opening).rejects.toMatchObject({ code: 'CONNECT_TIMEOUT' })
})
