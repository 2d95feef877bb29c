import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { Params } from '#rpc/methods'
import type { ForwardRule } from '#rpc/types'
import { connectTo, startCore } from '../../test/core/core.ts'
import { freePort } from '../../test/servers/servers.ts'
import { type SshServer, startSshServer } from '../../test/servers/sshd.ts'
import { dialThrough } from '../sockets/proxy.ts'
import { take } from '../sockets/take.ts'

const HOST = '127.0.0.1'
const states = new Map<string, Params<'fwd.state'>>()
/** Echoes everything, but only after the client has ended its side. */
const mirror = createServer({ allowHalfOpen: true }, (socket) => {
  const chunks: Buffer[] = []
  socket.on('data', (chunk: Buffer) => chunks.push(chunk)).on('error', () => {})
  socket.on('end', () => socket.end(Buffer.concat(chunks)))
})

let core: CoreClient
let server: SshServer
let mirrorPort: number
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer()])
  await once(mirror.listen(0, HOST), 'listening')
  mirrorPort = (mirror.address() as AddressInfo).port
  core.onNotification('fwd.state', (state) => states.set(state.fwdId, state))
})
afterAll(async () => {
  core.close()
  mirror.close()
  await server.stop()
})

async function start(
  connId: string,
  type: ForwardRule['type'],
  more?: Partial<ForwardRule>,
): Promise<{ fwdId: string; boundPort: number }> {
  const rule = {
    type,
    bindAddress: HOST,
    bindPort: await freePort(),
    destHost: 'localhost',
    destPort: mirrorPort,
    ...more,
  }
  return core.methods['fwd.start']({ connId, rule })
}

const stateOf = (fwdId: string): ReturnType<typeof expect.poll> => expect.poll(() => states.get(fwdId))
const closed = (socket: Socket): Promise<unknown> =>
  new Promise((resolve) =>
    socket
      .on('error', () => {})
      .resume()
      .once('close', resolve),
  )
const throughSocks = (port: number, to: number): Promise<Socket> =>
  dialThrough({ type: 'socks5', host: HOST, port }, { host: 'localhost', port: to }, new AbortController().signal)

describe.each(['local', 'remote', 'dynamic'] as const)('a %s forward', (type) => {
  const call = async (port: number): Promise<Socket> =>
    type === 'dynamic' ? throughSocks(port, mirrorPort) : connect(port, HOST)

  test('carries and counts connections, and closes them when it stops', async () => {
    const connId = await connectTo(core, server)
    const { fwdId, boundPort } = await start(connId, type)
    const [idle, ...busy] = await Promise.all(Array.from({ length: 13 }, () => call(boundPort)))
    await stateOf(fwdId).toEqual({ fwdId, state: 'active', activeConnections: 13 })
    const mirrored = busy.map(async (socket, index) => {
      const bytes = randomBytes(index === 0 ? 9_000_000 : index)
      return (await buffer(socket.end(bytes))).equals(bytes)
    })
    expect(await Promise.all(mirrored)).not.toContain(false)
    await stateOf(fwdId).toMatchObject({ activeConnections: 1 })

    await Promise.all([closed(idle!), core.methods['fwd.stop']({ fwdId })])
    await stateOf(fwdId).toMatchObject({ state: 'stopped' })
    await expect(core.methods['fwd.stop']({ fwdId })).rejects.toMatchObject({ code: 'NOT_FOUND' })
    await core.methods['fwd.stop']({ fwdId: (await start(connId, type, { bindPort: boundPort })).fwdId })
    await core.methods['conn.close']({ connId })
  })

  test('ends with its SSH connection', async () => {
    const { fwdId, boundPort } = await start(await connectTo(core, server), type)
    const callerEnded = closed(await call(boundPort))
    await stateOf(fwdId).toMatchObject({ activeConnections: 1 })
    server.dropConnections()
    await stateOf(fwdId).toMatchObject({ state: 'error', error: { kind: 'CONNECTION_LOST' } })
    await callerEnded
    expect(await core.methods['net.probe']({ host: HOST, port: boundPort })).toEqual({ outcome: 'refused' })
  })
})

test('a connection that is closed while a forward uses it is not reported as damaged', async () => {
  const connId = await connectTo(core, server)
  const { fwdId } = await start(connId, 'local')
  await core.methods['conn.close']({ connId, force: true })
  await stateOf(fwdId).toMatchObject({ state: 'error', error: { details: { fault: { kind: 'CONNECTION_LOST' } } } })
})

test('an address that cannot be listened on is refused with its error code', async () => {
  const connId = await connectTo(core, server)
  for (const [type, more, code] of [
    ['local', { bindPort: mirrorPort }, 'FWD_BIND_IN_USE'],
    ['dynamic', { bindAddress: '192.0.2.1' }, 'FWD_BIND_DENIED'],
    ['remote', { bindPort: 1 }, 'FWD_REMOTE_REFUSED'],
    ['local', { destHost: undefined }, 'INVALID_PARAMS'],
  ] as const) {
    await expect(start(connId, type, more)).rejects.toMatchObject({ code })
  }
})

test('an unreachable destination closes the incoming connection, not the forward', async () => {
  const [connId, destPort] = [await connectTo(core, server), await freePort()]
  for (const type of ['local', 'remote'] as const) {
    const { fwdId, boundPort } = await start(connId, type, { destPort })
    await closed(connect(boundPort, HOST))
    await stateOf(fwdId).toMatchObject({ state: 'active', activeConnections: 0 })
  }
  const { boundPort } = await start(connId, 'dynamic')
  await expect(throughSocks(boundPort, destPort)).rejects.toMatchObject({ code: 'NETWORK_UNREACHABLE' })
  await core.methods['conn.close']({ connId })
})

test.each([
  ['wants to log in', '050102', '05ff'],
  ['speaks version 4', '0401PORT7f000001 6d6500 abcd', '005a000000000000 abcd'],
  ['speaks version 4a', '0401PORT00000001 00 3132372e302e302e3100 abcd', '005a000000000000 abcd'],
  ['wants to listen in version 4', '0402PORT7f000001 00', '005b000000000000'],
  ['speaks version 6', '060100', ''],
  ['wants to listen', '050100 050200017f0000010016', '0500 05070001000000000000'],
  ['names a host with a zero', '050100 05010003036100620016', '0500 05010001000000000000'],
  ['does not wait for answers', '050100 050100017f000001PORT abcd', '0500 05000001000000000000 abcd'],
])('a SOCKS client that %s', async (_, said, answer) => {
  const { boundPort } = await start(await connectTo(core, server), 'dynamic')
  const hex = said.replace('PORT', mirrorPort.toString(16).padStart(4, '0')).replaceAll(' ', '')
  const socket = connect(boundPort, HOST).end(Buffer.from(hex, 'hex'))
  expect((await buffer(socket)).toString('hex')).toBe(answer.replaceAll(' ', ''))
})

test('a SOCKS client that stops in the middle of the handshake does not block others', async () => {
  const { fwdId, boundPort } = await start(await connectTo(core, server), 'dynamic')
  const socket = connect(boundPort, HOST)
  onTestFinished(() => void socket.destroy())
  socket.write(Buffer.of(5))
  await stateOf(fwdId).toMatchObject({ activeConnections: 1 })
  socket.write(Buffer.of(1, 0))
  expect([...(await take(socket, 2))]).toEqual([5, 0])
})
