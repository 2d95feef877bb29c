/*
 * Opens connections through a running core to servers that misbehave in a known way, and compares
 * the error that comes back. The faults come from small TCP listeners on this computer, either
 * answering by themselves or passing bytes on to a real SSH server and damaging some, and from SSH
 * servers with a restrictive configuration. One core and one ordinary server are shared by the
 * tests and started before them; whatever a test starts itself ends with that test. One test calls
 * the text clean-up directly, because there the time it takes matters.
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { ConnectSpec } from '#rpc/types'
import { hopTo, startCore } from '../test/core/core.ts'
import { type SshServer, startSshServer } from '../test/servers/sshd.ts'
import { wordsOf } from './connect-errors.ts'

let core: CoreClient
let server: SshServer
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer()])
  // Accepts any host key, so that a connection fails for the reason under test and not for an
  // unknown host.
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
})
afterAll(async () => {
  core.close()
  await server.stop()
})

/**
 * Port 0 lets the system choose a free one. Each socket gets an error handler, since a reset
 * without one would end the test process. Call it within a test, as the listener is closed when
 * that test finishes.
 */
async function listen(onClient: (socket: Socket) => void): Promise<{ host: string; port: number }> {
  const listener = createServer((socket) => onClient(socket.on('error', () => {})))
  onTestFinished(() => void listener.close())
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  return { host: '127.0.0.1', port: (listener.address() as AddressInfo).port }
}

/**
 * Turns the rejection into one flat object, such as code NOT_SSH, hop 0 and said "220 mail ready".
 * A connection that succeeds fails the test: the second handler does not catch what the first one
 * throws.
 */
const failureOf = (spec: ConnectSpec) =>
  core.methods['conn.open'](spec).then(
    () => expect.unreachable('It connected'),
    ({ code, details }: { code: string; details: Record<string, unknown> }) => ({ code, ...details }),
  )

/** Passes everything on, but changes one byte of what the server sends. */
const altering = (at: number) => (socket: Socket) => {
  // Counts across chunks, because TCP may split the stream anywhere. With `at` 1200 and chunks of
  // 1000 and 500 bytes, the second chunk covers 1000 to 1499 and its byte 200 is changed.
  let passed = 0
  const target = connect(server.port, '127.0.0.1').on('error', () => {})
  target.on('data', (bytes: Buffer) => {
    if (passed <= at && at < passed + bytes.length) bytes[at - passed]! ^= 1
    passed += bytes.length
    socket.write(bytes)
  })
  // Either side's end is passed to the other, so that no half of the line stays open after a test.
  target.on('close', () => socket.end())
  socket.on('close', () => target.destroy()).pipe(target)
}

test.each<[string, (socket: Socket) => void, object]>([
  [
    'speaks HTTP',
    (socket) => socket.once('data', () => socket.end('HTTP/1.1 400 Bad Request\r\nServer: x\r\n\r\n<html>')),
    { code: 'NOT_SSH', said: 'HTTP/1.1 400 Bad Request' },
  ],
  [
    'greets as a mail server',
    (socket) => socket.write('220 mail ready\r\n'),
    { code: 'NOT_SSH', said: '220 mail ready' },
  ],
  ['greets in binary', (socket) => socket.write('\x10\0\0\r\x01\x02'), { code: 'NOT_SSH' }],
  ['resets', (socket) => socket.resetAndDestroy(), { code: 'CONNECTION_RESET' }],
  ['hangs up', (socket) => socket.end(), { code: 'CONNECTION_CLOSED' }],
  [
    'refuses in words',
    (socket) => socket.end('Closed for maintenance\r\nuntil \x1b[1mMonday\x1b[0m\r\n'),
    { code: 'CONNECTION_CLOSED', said: 'Closed for maintenance\nuntil Monday' },
  ],
  ['speaks SSH-1', (socket) => socket.write('SSH-1.5-OldBox\n'), { code: 'SSH_TOO_OLD', said: 'SSH-1.5-OldBox' }],
  ['says nothing', () => {}, { code: 'CONNECT_TIMEOUT' }],
  ['is reached over a line that damages the key exchange', altering(1200), { code: 'DATA_ALTERED' }],
])('a server that %s', async (_, onClient, failure) => {
  // The hop keeps the login of the real server, and only its address is replaced by the
  // listener's.
  const endpoint = await listen(onClient)
  // The comparison is exact: a row without `said` also demands that no words are reported. The
  // limit of one second is what ends the attempt with the silent server.
  expect(await failureOf({ hops: [{ ...hopTo(server), endpoint }], connectTimeoutMs: 1000 })).toEqual({
    hop: 0,
    ...failure,
  })
})

// The time limit is the real check. `wordsOf` cuts the text to 4000 characters before it removes
// escape sequences, so the hundreds of thousands that follow cost nothing.
test.each([' ', '\x1b]'])('words that %j follows 250,000 times are read at once', { timeout: 10_000 }, (filler) => {
  expect(wordsOf(`Full ${filler.repeat(250_000)}`)).toMatch(/^Full/)
})

// The second line does allow forwarding, but to another target than the next hop, and has to give
// the same answer as a full ban.
test.each([
  ['AllowTcpForwarding no', 'FORWARDING_REFUSED'],
  ['PermitOpen localhost:1', 'FORWARDING_REFUSED'],
])('a jump host with "%s" is told from one that cannot reach the next', async (line, kind) => {
  const jump = await startSshServer({ config: [line] })
  onTestFinished(jump.stop)
  const failure = await failureOf({ hops: [hopTo(jump), hopTo(server)] })
  // Hops count from 0, so the failure is reported for the second one, and the jump host's refusal
  // is found in its cause.
  expect(failure).toMatchObject({ code: 'HOP_FAILED', hop: 1, cause: { kind } })
})

test('a server that gives no terminal says so', async () => {
  const server = await startSshServer({ config: ['PermitTTY no'] })
  onTestFinished(server.stop)
  // Connecting succeeds, as a terminal is first asked for when the shell opens.
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)] })
  const opening = core.methods['shell.open']({ connId, termType: 'xterm', cols: 80, rows: 24 })
  await expect(opening).rejects.toMatchObject({ code: 'TERMINAL_REFUSED' })
})

test('a line that starts to alter bytes is the reason why a connection is lost', async () => {
  // Stays off until the shell is open, so that key exchange and login pass undamaged and the fault
  // hits a connection that stands.
  let isAltering = false
  const endpoint = await listen((socket) => {
    const target = connect(server.port, '127.0.0.1').on('error', () => {})
    socket.on('close', () => target.destroy()).pipe(target)
    target.on('data', (bytes: Buffer) => {
      // By then the bytes are encrypted packets with a checksum, so one changed bit is enough for
      // the client to reject the packet.
      if (isAltering) bytes[bytes.length - 1]! ^= 1
      socket.write(bytes)
    })
  })
  const { connId } = await core.methods['conn.open']({ hops: [{ ...hopTo(server), endpoint }] })
  const { sid } = await core.methods['shell.open']({ connId, termType: 'xterm', cols: 80, rows: 24 })
  const stream = core.stream(sid)
  isAltering = true
  // Makes the server send something back; without an answer there would be no bytes to alter.
  stream.write('\n')
  const error = { kind: 'CONNECTION_LOST', details: { fault: { kind: 'DATA_ALTERED' } } }
  expect(await stream.exited).toMatchObject({ reason: 'connection-lost', error })
})
