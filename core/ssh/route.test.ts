/*
 * Opens SSH connections over the different ways to a host: SOCKS and HTTP proxies, a ProxyCommand,
 * a jump host, and a direct way after port knocks. Real programs play the proxies, while one core
 * and two SSH servers start once and serve the whole run. The tests replace the same reverse
 * handlers on that shared core, so whoever opens a connection on it sets its own host key answer
 * first. Success is proved by a finished login, failure by the error code that reaches the caller.
 */
import { createSocket } from 'node:dgram'
import { connect, createServer, type Server } from 'node:net'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { ProxySpec } from '#core-model/hosts/proxy'
import type { ConnectSpec, Endpoint } from '#rpc/types'
import { hopTo, startCore } from '../../test/core/core.ts'
import { freePort, startServer } from '../../test/servers/servers.ts'
import { type SshServer, startSshServer } from '../../test/servers/sshd.ts'
import { temporaryFolder } from '../../test/system/folder.ts'
import { expandProxyCommand } from '../sockets/proxy-command.ts'

let core: CoreClient
let server: SshServer
let jumpHost: SshServer
/**
 * Stop functions in the order of starting. They run backwards, so a proxy that a test has started
 * stops before the servers that it leads to, and the core closes last.
 */
const ends: (() => unknown)[] = []
beforeAll(async () => {
  ;[core, server, jumpHost] = await Promise.all([startCore(), startSshServer(), startSshServer()])
  ends.push(() => core.close(), server.stop, jumpHost.stop)
})
afterAll(async () => {
  for (const end of ends.toReversed()) await end()
})

const accept = (): { accept: boolean } => ({ accept: true })

/**
 * The spec is spread last, so its own `hops` replace the default server. A refused opening passes
 * its error on, and there is then no connection to close.
 */
async function openAndClose(spec: Partial<ConnectSpec>): Promise<void> {
  core.setReverseHandler('hostkey.verify', accept)
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)], ...spec })
  await core.methods['conn.close']({ connId })
}

/**
 * The result has just the two fields that a proxy spec needs, so that callers can spread it into
 * one.
 */
async function start(...args: Parameters<typeof startServer>): Promise<{ host: string; port: number }> {
  const { port, stop } = await startServer(...args)
  ends.push(stop)
  return { host: '127.0.0.1', port }
}

test('through a SOCKS5 proxy', async () => {
  const at = await start('microsocks', (port) => ['-i', '127.0.0.1', '-p', `${port}`, '-u', 'ann', '-P', 'secret'])
  const proxy: ProxySpec = { type: 'socks5', ...at, username: 'ann', password: 'secret' }
  await openAndClose({ proxy })
  await expect(openAndClose({ proxy: { ...proxy, password: 'no' } })).rejects.toMatchObject({
    code: 'PROXY_AUTH_FAILED',
  })
  // The proxy accepts the login here, but nothing listens on the target port. The refusal has to
  // come through the proxy as the same code that a direct connection would give.
  const closed = { ...hopTo(server), endpoint: { host: 'localhost', port: await freePort() } }
  await expect(openAndClose({ proxy, hops: [closed] })).rejects.toMatchObject({ code: 'CONNECTION_REFUSED' })
})

test('through a SOCKS4 proxy that resolves the name', async () => {
  // The proxy is an `ssh` client logged in to the jump host: `-D` makes it listen for SOCKS, and
  // `-N` keeps it from running a command.
  const login = [
    '-i',
    join(jumpHost.folder, 'login_ed25519'),
    '-p',
    `${jumpHost.port}`,
    `${jumpHost.username}@127.0.0.1`,
  ]
  const options = ['-N', '-F', 'none', '-o', 'StrictHostKeyChecking=no', '-o', 'UserKnownHostsFile=/dev/null']
  const at = await start('ssh', (port) => [...options, '-D', `127.0.0.1:${port}`, ...login])
  // Plain SOCKS4 carries only IPv4 addresses. A name goes through unresolved only with the 4a
  // extension, and the jump host then looks it up.
  const byName = { ...hopTo(server), endpoint: { host: 'localhost', port: server.port } }
  await openAndClose({ proxy: { type: 'socks4', ...at }, hops: [byName] })
})

test('through an HTTP proxy', async () => {
  const file = join(server.folder, 'tinyproxy.conf')
  // The configuration contains the port, so it can only be written once the port is known. `-d`
  // keeps tinyproxy in the foreground, where it can be stopped as a child process.
  const at = await start('tinyproxy', (port) => {
    writeFileSync(file, `Port ${port}\nListen 127.0.0.1\nBasicAuth ann secret\n`)
    return ['-d', '-c', file]
  })
  const proxy: ProxySpec = { type: 'http', ...at, username: 'ann', password: 'secret' }
  await openAndClose({ proxy })
  await expect(openAndClose({ proxy: { ...proxy, username: 'bob' } })).rejects.toMatchObject({
    code: 'PROXY_AUTH_FAILED',
    details: { hop: 0 },
  })
})

test('through a ProxyCommand', async () => {
  await openAndClose({ proxyCommand: 'socat - TCP:%h:%p' })
  // What the command writes to standard error before it exits becomes the explanation in the
  // error, without its line break.
  await expect(openAndClose({ proxyCommand: 'sh -c "echo no way >&2; exit 3"' })).rejects.toMatchObject({
    code: 'PROXY_FAILED',
    details: { said: 'no way' },
  })
})

test('a ProxyCommand does not run ~/.bashrc', async () => {
  const home = temporaryFolder()
  writeFileSync(join(home, '.bashrc'), 'exit 1')
  // Bash may read ~/.bashrc even for a single command if its input is a socket and SHLVL marks it
  // as the outermost shell. If it did here, `exit 1` would end it before socat starts. The
  // environment is given at the start, hence a separate core.
  const other = await startCore({ HOME: home, SHELL: '/bin/bash', SHLVL: '' })
  onTestFinished(() => other.close())
  other.setReverseHandler('hostkey.verify', accept)
  await other.methods['conn.open']({ hops: [hopTo(server)], proxyCommand: 'socat - TCP:%h:%p' })
})

test.each([
  ['a;b', 'ann'],
  ['host', '$(id)'],
  ['-oProxyCommand=id', 'ann'],
  ['host', 'a b'],
])('host %j and user %j are refused before a shell sees them', (host, username) => {
  // The user stands behind a `#`, where a shell would ignore it, and is refused all the same. A
  // leading dash counts as unfit too, because the program would take such a host for an option.
  expect(() => expandProxyCommand('nc %h %p # %r', { host, port: 22 }, username)).toThrow('cannot stand')
})

test('through a jump host', async () => {
  const asked: string[] = []
  core.setReverseHandler('hostkey.verify', ({ hop, label, port }) => {
    asked.push(`${hop} ${label} ${port}`)
    return { accept: true }
  })
  const steps: string[] = []
  const stop = core.onNotification('conn.progress', ({ hop, via, step }) => steps.push(`${hop} ${via} ${step}`))
  const hops = [{ ...hopTo(jumpHost), label: 'jump' }, hopTo(server)]
  const { connId } = await core.methods['conn.open']({ hops })
  stop()
  expect(asked).toEqual([`0 jump ${jumpHost.port}`, `1 test ${server.port}`])
  const way = ['transport', 'hostkey', 'hostkey-ok', 'auth', 'authenticated']
  // Only the first hop has a `resolve` step: the second endpoint is handed to the jump host as it
  // stands.
  expect(steps).toEqual([
    ...['resolve', 'dial', ...way].map((step) => `0 direct ${step}`),
    ...['dial', ...way].map((step) => `1 tunnel ${step}`),
  ])
  // The last field of SSH_CONNECTION is the port of the server that runs the command, which shows
  // that this is the second hop.
  const { stdout } = await core.methods['exec.run']({ connId, command: 'echo $SSH_CONNECTION' })
  expect(atob(stdout)).toContain(` ${server.port}\n`)
  await core.methods['conn.close']({ connId })

  const closed = { ...hopTo(server), endpoint: { host: '127.0.0.1', port: await freePort() } }
  await expect(core.methods['conn.open']({ hops: [hops[0]!, closed] })).rejects.toMatchObject({
    code: 'HOP_FAILED',
    details: { hop: 1, cause: { kind: 'TUNNEL_FAILED', details: { said: 'Connection refused' } } },
  })
})

test('ports are knocked at in order before the connection', async () => {
  const heard: string[] = []
  const tcp = createServer((socket) => {
    heard.push('tcp')
    socket.destroy()
  })
  const udp = createSocket('udp4', () => heard.push('udp'))
  await Promise.all([
    new Promise<void>((resolve) => tcp.listen(0, '127.0.0.1', resolve)),
    new Promise<void>((resolve) => udp.bind(0, '127.0.0.1', resolve)),
  ])
  // The UDP port comes twice, so merging equal ports or sorting them would change what is heard.
  const ports = [
    { port: udp.address().port, proto: 'udp' as const },
    { port: portOf(tcp), proto: 'tcp' as const },
    { port: udp.address().port, proto: 'udp' as const },
  ]
  // The host key question comes after the transport is up, so it marks the moment of connecting.
  // Refusing it ends the attempt before a login, hence the expected HOSTKEY_REJECTED.
  core.setReverseHandler('hostkey.verify', () => {
    heard.push('connected')
    return { accept: false }
  })
  // A process that is held up for longer hears them in any order.
  const hop = { ...hopTo(server), knock: { ports, delayMs: 500 } }
  await expect(core.methods['conn.open']({ hops: [hop] })).rejects.toMatchObject({ code: 'HOSTKEY_REJECTED' })
  expect(heard).toEqual(['udp', 'tcp', 'udp', 'connected'])
  tcp.close()
  udp.close()
})

test('a connect can be cancelled at every stage, and leaves nothing open', async () => {
  const sockets = new Set<unknown>()
  // Stands between the core and the server to count the core's connections. The empty error
  // handlers matter: a socket reset by a cancel would otherwise throw in the test process.
  const relay = createServer((socket) => {
    sockets.add(socket)
    const target = connect(server.port, '127.0.0.1')
    socket.pipe(target).pipe(socket)
    socket.on('close', () => sockets.delete(socket)).on('error', () => {})
    target.on('error', () => {})
  })
  await new Promise<void>((resolve) => relay.listen(0, '127.0.0.1', resolve))
  const endpoint: Endpoint = { host: '127.0.0.1', port: portOf(relay) }
  // Accepts connections but sends no SSH greeting, so a hop to it stays in `transport`.
  const silent = createServer((socket) => socket.on('error', () => {}))
  await new Promise<void>((resolve) => silent.listen(0, '127.0.0.1', resolve))

  const first = { ...hopTo(server), endpoint }
  const auth = { username: server.username, allowPrompt: true }
  const stages = {
    transport: [first, { ...hopTo(server), endpoint: { host: '127.0.0.1', port: portOf(silent) } }],
    'hostkey.verify': [first],
    'auth.prompt': [{ ...first, auth }],
  }
  for (const [stage, hops] of Object.entries(stages)) {
    const reached = Promise.withResolvers<void>()
    // Says yes to questions on the way to the wanted stage. At that stage it reports the arrival
    // and leaves the question open, so that only the cancel can end the attempt.
    const ask = (method: string) => () => {
      if (method !== stage) return { accept: true }
      reached.resolve()
      return new Promise<never>(() => {})
    }
    core.setReverseHandler('hostkey.verify', ask('hostkey.verify'))
    core.setReverseHandler('auth.prompt', () => ask('auth.prompt')() as Promise<never>)
    const stop = core.onNotification(
      'conn.progress',
      ({ hop, step }) => hop === 1 && step === stage && reached.resolve(),
    )
    const abort = new AbortController()
    const opening = core.methods['conn.open']({ hops }, { signal: abort.signal })
    // Marks the rejection as handled, in case it comes before the expectation below is attached.
    // `opening` itself still rejects.
    opening.catch(() => {})
    await reached.promise
    // One even with two hops, since the second runs inside the first one's connection.
    expect(sockets.size).toBe(1)
    abort.abort()
    await expect(opening).rejects.toMatchObject({ code: 'CANCELLED' })
    await expect.poll(() => sockets.size).toBe(0)
    stop()
  }
  relay.close()
  silent.close()
})

/**
 * The address is null before listening and a string for a pipe; both give 0.
 */
function portOf(listening: Server): number {
  const address = listening.address()
  return typeof address === 'object' && address ? address.port : 0
}
