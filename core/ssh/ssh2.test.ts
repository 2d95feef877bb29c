/*
 * Tests the layer around the ssh2 library: the internal members it relies on, how it holds back a
 * server that sends too much, which algorithms it offers, and how logins and shells behave.
 * Scripted servers do what OpenSSH would not, while `old` is a real server that knows only
 * outdated algorithms. Some tests drive a bare client with `configOf`, others go through the
 * shared core, which accepts the host keys it is asked about.
 */
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import type { ServerChannel } from 'ssh2'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { StreamState } from '#rpc/stream'
import { connectTo, hopTo, startCore } from '../../test/core/core.ts'
import { changedMembers, type Questions } from '../../test/libraries/inner-members.ts'
import { startScriptedServer } from '../../test/servers/scripted-ssh.ts'
import { type SshServer, startSshServer } from '../../test/servers/sshd.ts'
import { algorithmsOf } from './algorithms.ts'
import { type ClientConfig, connectClient, type Inner, newClient, openSession } from './ssh2.ts'
import { mpint, sshString, uint32 } from './wire.ts'

/**
 * An ES module has no `require` of its own. This one loads the library's inner CommonJS files and
 * gives access to their cache.
 */
const require = createRequire(import.meta.url)

let core: CoreClient
let old: SshServer
beforeAll(async () => {
  // One outdated algorithm of each kind and nothing else, so that a client that does not offer
  // them finds nothing in common with the server.
  const config = ['KexAlgorithms diffie-hellman-group14-sha1', 'Ciphers aes128-cbc', 'MACs hmac-sha1']
  ;[core, old] = await Promise.all([startCore(), startSshServer({ config })])
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
})
afterAll(async () => {
  core.close()
  await old.stop()
})

/**
 * A zero turns off the login timeout and the keepalives, so no timer closes a connection that a
 * test holds up on purpose. The login offers nothing but `none`, which works only where the server
 * lets it in.
 */
const configOf = (sock: Socket): ClientConfig => ({
  sock,
  username: 'ann',
  ident: undefined,
  readyTimeout: 0,
  keepaliveInterval: 0,
  keepaliveCountMax: 1,
  algorithms: algorithmsOf(),
  authHandler: (_methods, _partial, next) => next({ type: 'none', username: 'ann' }),
  debug: () => {},
  hostVerifier: () => true,
})

test('the native ciphers are installed: without them everything runs at half speed', () => {
  // Without its compiled addon, ssh2 silently falls back to slower code, so no other failure would
  // point to it.
  expect(require('ssh2/lib/protocol/crypto.js')).toHaveProperty('bindingAvailable', true)
})

test('the library still has all internal members that we use', async () => {
  const server = await startScriptedServer(old, (connection) => connection.on('session', (accept) => accept()))
  const client = newClient()
  // Listens before connecting, so that the event cannot be missed.
  const ready = new Promise<void>((resolve) => client.once('ready', resolve))
  client.connect(configOf(connect(server.port, server.host)))
  onTestFinished(() => void client.end())
  await ready
  const channel = await openSession(client)
  // Loaded again, because we have replaced some of their members.
  for (const path of Object.keys(require.cache)) if (/\/ssh2\/lib\/.*\.js$/.test(path)) delete require.cache[path]
  // The tree follows the paths by which the members are reached, and a leaf tells what kind of
  // value belongs there. A member that an update of the library renames or removes appears in the
  // result by name, instead of failing somewhere in a connection.
  const questions: Questions<Inner> = {
    client: {
      _protocol: {
        _kex: {
          sessionID: 'object',
          negotiated: { kex: 'string', serverHostKey: 'string', cs: { cipher: 'string', mac: 'string' } },
          parse: 'function',
        },
        _remoteIdentRaw: 'object',
        _debug: 'any',
        _authsQueue: 'object',
        _packetRW: { write: { allocStart: 'number', alloc: 'function', finalize: 'function' } },
        _handlers: {
          CHANNEL_CLOSE: 'function',
          CHANNEL_OPEN: 'function',
          CHANNEL_REQUEST: 'function',
          DISCONNECT: 'function',
          EXT_INFO: 'function',
          GLOBAL_REQUEST: 'function',
          REQUEST_FAILURE: 'function',
          USERAUTH_FAILURE: 'function',
          USERAUTH_PASSWD_CHANGEREQ: 'function',
          USERAUTH_INFO_REQUEST: 'function',
        },
        authInfoRes: 'function',
        authPassword: 'function',
        channelWindowAdjust: 'function',
        session: 'function',
        env: 'function',
        exec: 'function',
        openssh_agentForward: 'function',
        pty: 'function',
        shell: 'function',
        signal: 'function',
        subsystem: 'function',
      },
      _sock: 'object',
      _resetKA: 'function',
      _agent: 'any',
      _agentFwdEnabled: 'boolean',
      _chanMgr: { _channels: 'object', add: 'function', get: 'function' },
    },
    channel: {
      subtype: 'any',
      outgoing: { id: 'number', state: 'string' },
      incoming: { window: 'number' },
      _exit: { code: 'any', signal: 'any' },
      _callbacks: 'object',
      _chunk: 'any',
    },
    modules: {
      Channel: { MAX_WINDOW: 'number', PACKET_SIZE: 'number', WINDOW_THRESHOLD: 'number' },
      'protocol/Protocol': { prototype: { authPK: 'function' } },
      'protocol/constants': {
        DEFAULT_KEX: 'object',
        SUPPORTED_KEX: 'object',
        DEFAULT_CIPHER: 'object',
        SUPPORTED_CIPHER: 'object',
        DEFAULT_MAC: 'object',
        SUPPORTED_MAC: 'object',
        DEFAULT_COMPRESSION: 'object',
        SUPPORTED_COMPRESSION: 'object',
        DEFAULT_SERVER_HOST_KEY: 'object',
        SUPPORTED_SERVER_HOST_KEY: 'object',
      },
      'protocol/handlers': { 3: 'function', 20: 'function' },
      'protocol/keyParser': { parseKey: 'function', parseDERKey: 'function' },
      'protocol/utils': { sendPacket: 'function' },
    },
  }
  // The keys are paths below `ssh2/lib`, so the same string loads a module and files it under the
  // name that the questions use.
  const modules = Object.keys(questions.modules).map((path) => [path, require(`ssh2/lib/${path}.js`)])
  expect(changedMembers({ client, channel, modules: Object.fromEntries(modules) }, questions)).toEqual([])
})

test('nothing more is read from a server that makes requests and does not read the replies, until it does', async () => {
  const server = await startScriptedServer(old, (connection, socket) => {
    // Sends a thousand requests, then waits until they are written and for another turn of the
    // event loop before the next thousand. It stops when the socket can no longer be written to.
    const request = () => {
      for (let count = 0; count < 1000; count++) Reflect.get(connection, '_protocol').ping()
      if (socket.writable) socket.write('', () => setImmediate(request))
    }
    connection.on('ready', request)
  })
  const sock = connect(server.port, server.host)
  onTestFinished(() => void sock.destroy())
  const ignore = () => {}
  const events = { onSignatureAlgorithms: ignore, onRefused: ignore, onRound: ignore, onPasswordExpired: ignore }
  const client = newClient()
  const ready = new Promise<void>((resolve) => client.once('ready', resolve))
  connectClient(client, configOf(sock), events)
  await ready
  // The replies wait here. A server that does not read would first let them fill the buffers of the system.
  sock.cork()
  // The client stops reading while its own replies pile up. Otherwise a server could make them
  // fill the memory without end.
  await expect.poll(() => sock.isPaused()).toBe(true)
  // Now the replies can leave, and reading must resume by itself.
  sock.uncork()
  await expect.poll(() => sock.isPaused()).toBe(false)
})

test('a server that never stops exchanging keys is read only now and then, and stays usable', async () => {
  let exchanges = 0
  const server = await startScriptedServer(old, (connection) => {
    connection.on('session', (accept) => accept())
    connection.on('ready', () => connection.rekey())
    // The end of one key exchange starts the next, so the connection has no quiet moment after the
    // login.
    connection.on('rekey', () => {
      exchanges++
      connection.rekey()
    })
  })
  const sock = connect(server.port, server.host)
  onTestFinished(() => void sock.destroy())
  const ignore = () => {}
  const client = newClient()
  const ready = new Promise<void>((resolve) => client.once('ready', resolve))
  const events = { onSignatureAlgorithms: ignore, onRefused: ignore, onRound: ignore, onPasswordExpired: ignore }
  connectClient(client, configOf(sock), events)
  await ready
  await expect.poll(() => sock.isPaused()).toBe(true)
  // The session has to open between the exchanges. Together with the count below, this shows that
  // the pauses slow the server down but do not stop the connection.
  await openSession(client)
  await expect.poll(() => exchanges).toBeGreaterThan(5)
})

test('the window is refilled long before half of it is used', async () => {
  const written = Promise.withResolvers<{ window: number }>()
  await shellOf((accept) => {
    const shell = accept()
    // `outgoing` is the live state of the channel on the server's side, so the poll below sees the
    // window grow when the client's refill arrives.
    shell.write(Buffer.alloc(256 * 1024), () => written.resolve(Reflect.get(shell, 'outgoing') as { window: number }))
  })
  const outgoing = await written.promise
  // Of a window of 2048 KiB, the 256 KiB written would leave 1792 KiB. The limit is 1920 KiB, so
  // the test passes only if the client has already given some back.
  await expect.poll(() => outgoing.window).toBeGreaterThan((2048 - 128) * 1024)
})

test('old algorithms are offered only on request', async () => {
  const hop = hopTo(old)
  await expect(core.methods['conn.open']({ hops: [hop] })).rejects.toMatchObject({
    code: 'ALGORITHM_NEGOTIATION_FAILED',
  })
  // Same server, and only the preference differs, so the first failure was due to the offer alone.
  const { negotiated } = await core.methods['conn.open']({ hops: [{ ...hop, algorithms: { legacy: true } }] })
  expect(negotiated).toMatchObject({ kex: 'diffie-hellman-group14-sha1', cipher: 'aes128-cbc', mac: 'hmac-sha1' })
})

test('keys are exchanged in a group that the server chooses, unless it is too small or too large', async () => {
  const kex = 'diffie-hellman-group-exchange-sha256'
  const chooser = await startSshServer({ config: [`KexAlgorithms ${kex}`] })
  onTestFinished(() => chooser.stop())
  // A real server with a group of acceptable size comes first, so that the refusals below cannot
  // come from group exchange failing altogether.
  const { negotiated } = await core.methods['conn.open']({ hops: [hopTo(chooser)] })
  expect(negotiated.kex).toBe(kex)

  const [KEXINIT, GROUP] = [20, 31]
  // An unencrypted SSH packet: length, padding length, payload, padding. The whole must be a
  // multiple of 8 with at least 4 bytes of padding. A payload of 17 gives 4 + (8 - 26 % 8) = 10,
  // so 4 + 1 + 17 + 10 = 32 bytes in total, and the length field says 28 because it leaves itself
  // out.
  const packet = (...payload: Uint8Array[]) => {
    const bytes = Buffer.concat(payload)
    const padding = 4 + ((8 - ((bytes.length + 9) % 8)) % 8)
    return Buffer.concat([uint32(1 + bytes.length + padding), Buffer.of(padding), bytes, Buffer.alloc(padding)])
  }
  // Ten lists in the fixed order of the message: key exchange and host key once, then ciphers,
  // MACs, compression and languages, twice each for the two directions.
  const lists = [kex, 'ssh-ed25519', ...['aes128-ctr', 'hmac-sha2-256', 'none', ''].flatMap((name) => [name, name])]
  // 2^size - 1, which are primes.
  for (const size of [1279, 9941]) {
    // For 1279 bits these are 160 bytes, the first being 2^7 - 1 = 127: 7 + 159 × 8 = 1279. For
    // 9941 bits the first of 1243 bytes is 31. A size divisible by 8 would get a zero as its first
    // byte.
    const prime = Buffer.alloc(Math.ceil(size / 8), 0xff).fill(2 ** (size % 8) - 1, 0, 1)
    const server = createServer((socket) => {
      socket.on('error', () => {})
      socket.write('SSH-2.0-Chooser\r\n')
      // The 16 bytes are the cookie. The last 5 say that no guessed packet follows and fill the
      // reserved field.
      socket.write(packet(Buffer.of(KEXINIT), Buffer.alloc(16), ...lists.map(sshString), Buffer.alloc(5)))
      // Sent without waiting for the client's request, as the order of the messages is all that
      // the client sees. The sizes lie on either side of the accepted range of 2048 to 8192 bits.
      socket.write(packet(Buffer.of(GROUP), mpint(prime), mpint(Buffer.of(2))))
    })
    onTestFinished(() => void server.close())
    await once(server.listen(0, '127.0.0.1'), 'listening')
    const hop = hopTo({ ...chooser, port: (server.address() as AddressInfo).port })
    const opening = core.methods['conn.open']({ hops: [hop] })
    // The number of bits in the message proves that the size was the reason, and not the makeshift
    // server.
    await expect(opening).rejects.toMatchObject({
      code: 'KEY_EXCHANGE_UNSAFE',
      message: expect.stringContaining(`${size} bits`),
    })
  }
})

test('algorithms follow the preferences', () => {
  const postQuantum = 'mlkem768x25519-sha256'
  expect(algorithmsOf().kex[0]).toBe(postQuantum)
  expect(algorithmsOf({ pqc: false, legacy: true }).kex).not.toContain(postQuantum)
  expect(algorithmsOf().serverHostKey).not.toContain('ssh-rsa')
  // Unknown names are dropped as long as a known one remains. If none does, as in the next line,
  // the error names what was asked for.
  expect(algorithmsOf({ ciphers: ['unheard-of', 'aes256-ctr'] }).cipher).toEqual(['aes256-ctr'])
  expect(() => algorithmsOf({ kex: ['unheard-of'] })).toThrow('unheard-of')
})

test('a server that asks thousands of questions at once is refused', async () => {
  const server = await startScriptedServer(old, (client) => {
    client.on('authentication', (attempt) => {
      // The rejection lists what may be tried next, which leads the client to the questions.
      if (attempt.method !== 'keyboard-interactive') return attempt.reject(['keyboard-interactive'])
      attempt.prompt(Array<string>(5000).fill('?'), () => attempt.accept())
    })
  })
  // This would answer any number of questions, so the refusal must come from the core before it
  // asks.
  core.setReverseHandler('auth.prompt', ({ prompts }) => ({ answers: prompts.map(() => '') }))
  const hop = hopTo(server)
  const asking = { ...hop, auth: { ...hop.auth, allowPrompt: true } }
  await expect(core.methods['conn.open']({ hops: [asking] })).rejects.toThrow('5000 questions')
})

test('an expired password is changed during the login', async () => {
  // Collects in one list what the server receives and what the user is asked, so that the order
  // between the two sides is checked as well.
  const seen: unknown[] = []
  const server = await startScriptedServer(old, (client) => {
    client.on('authentication', (attempt) => {
      if (attempt.method !== 'password') return attempt.reject(['password'])
      seen.push(attempt.password)
      // What changes the reading direction is left out.
      attempt.requestChange('Your \u202epassword has expired', (next) => {
        seen.push(next)
        attempt.accept()
      })
    })
  })
  // The first pair does not match, so the question has to come again. The second pair matches and
  // may be sent.
  const answers = [
    ['new', 'mistyped'],
    ['new', 'new'],
  ]
  core.setReverseHandler('auth.prompt', ({ instruction, prompts }) => {
    seen.push([instruction, prompts.length])
    return { answers: answers.shift()! }
  })
  const endpoint = { host: '127.0.0.1', port: server.port }
  const auth = { username: 'ann', password: 'old', allowPrompt: true }
  const { connId } = await core.methods['conn.open']({ hops: [{ label: 'old', endpoint, auth }] })
  const question = ['Your password has expired', 2]
  // Two questions stand between the old password and the new one, and the server has not received
  // anything from the mistyped round.
  expect(seen).toEqual(['old', question, question, 'new'])
  await core.methods['conn.close']({ connId, force: true })
})

/** A shell on a server that behaves in ways that OpenSSH does not. */
async function shellOf(onShell: (accept: () => ServerChannel, socket: Socket) => void): Promise<StreamState> {
  const server = await startScriptedServer(old, (client, socket) => {
    client.on('session', (open) => {
      // A shell is requested after its terminal, so the server has to accept that as well.
      const session = open().on('pty', (accept) => accept())
      session.on('shell', (accept) => onShell(accept, socket))
    })
  })
  const connId = await connectTo(core, server)
  onTestFinished(async () => {
    // Forced, because the scripted server may have left its shell open.
    await core.methods['conn.close']({ connId, force: true })
  })
  const { sid } = await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
  return core.stream(sid)
}

test('a shell whose exit arrives in the same packet as its start is reported as exited', async () => {
  const stream = await shellOf((accept, socket) => {
    // Holds back the reply to the start, the exit status and the end of the shell, so that they
    // leave in one piece. A client that starts to listen for the exit only after the start would
    // miss it.
    socket.cork()
    const shell = accept()
    shell.exit(7)
    shell.end(() => socket.uncork())
  })
  expect(await stream.exited).toEqual({ reason: 'exited', exitCode: 7 })
})

test("a slow reader holds a shell's standard error back too, also when a trickle of output comes between", async () => {
  const [piece, pieces] = [Buffer.alloc(100_000), 120]
  let sent = 0
  // Waits for each write to go through, so `sent` grows only as fast as the client makes room. The
  // single dots on standard output are the trickle: reading them must not open the way for
  // standard error.
  const flood = async (shell: ServerChannel): Promise<void> => {
    for (; sent < pieces; sent++) {
      await new Promise((resolve) => shell.stderr.write(piece, resolve))
      await new Promise((resolve) => shell.write('.', resolve))
    }
    shell.end()
  }
  const stream = await shellOf((accept) => void flood(accept()))
  const resume = Promise.withResolvers<void>()
  let bytes = 0
  // The reader counts a chunk at once but is not done with it until `resume` settles, which makes
  // it the slow one.
  stream.onData((chunk) => {
    bytes += chunk.length
    return resume.promise
  })
  await expect.poll(() => bytes).toBeGreaterThan(100_000)
  // Each reply takes a turn of the event loop, in which the core could have read more.
  for (let turn = 0; turn < 50; turn++) await stream.resize(80, 24)
  // All of this is still shown after Ctrl-C.
  expect(sent * piece.length).toBeLessThan(3_400_000)
  // Before this, fewer than 34 of the 120 pieces may have left the server. Now the rest can
  // follow.
  resume.resolve()
  await stream.exited
  // 120 × 100,001 = 12,000,120 bytes, so holding the output back has not lost any of it, the dots
  // included.
  expect(bytes).toBe(pieces * (piece.length + 1))
})
