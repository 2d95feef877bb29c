import { readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import type { Connection } from 'ssh2'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { HopSpec } from '#rpc/types'
import { connectTo, filesOf, hopTo, startCore } from '../../test/core/core.ts'
import { startScriptedServer } from '../../test/servers/scripted-ssh.ts'
import { type Login, makeKey, type SshServer, startSshServer } from '../../test/servers/sshd.ts'

let core: CoreClient
let sshd: SshServer
let rsaKey: string
beforeAll(async () => {
  ;[core, sshd] = await Promise.all([startCore(), startSshServer()])
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
  rsaKey = makeKey(join(sshd.folder, 'rsa'), '-t', 'rsa', '-b', '2048')
})
afterAll(async () => {
  core.close()
  await sshd.stop()
})

/** Parts of the library's server that its public interface does not cover. */
interface ServerProtocol {
  _handlers: Record<'GLOBAL_REQUEST' | 'CHANNEL_OPEN_CONFIRMATION' | 'CHANNEL_OPEN_FAILURE', () => void> & {
    CHANNEL_REQUEST: (...request: [unknown, number, string]) => void
  }
  _kex: { remoteExtInfoEnabled: boolean }
  _cipher: { allocPacket(length: number): Buffer; encrypt(packet: Buffer): void }
}
const protocolOf = (client: Connection): ServerProtocol => Reflect.get(client, '_protocol') as ServerProtocol

function send(client: Connection, ...payload: number[]): void {
  const { _cipher: cipher } = protocolOf(client)
  const packet = cipher.allocPacket(payload.length)
  packet.set(payload, 5)
  cipher.encrypt(packet)
}

function withRsaKey(server: Login, legacy: boolean): HopSpec {
  return { ...hopTo({ ...server, privateKey: readFileSync(rsaKey, 'utf8') }), algorithms: { legacy } }
}

test('a server that asks for the forwarded agent gets it only while a terminal is open', async () => {
  const OPEN = 90
  const type = Buffer.from('auth-agent@openssh.com')
  const answers: string[] = []
  let ask = (): void => {}
  const server = await startScriptedServer(sshd, (client) => {
    const { _handlers: handlers } = protocolOf(client)
    handlers.CHANNEL_OPEN_CONFIRMATION = () => answers.push('opened')
    handlers.CHANNEL_OPEN_FAILURE = () => answers.push('refused')
    ask = () => send(client, OPEN, 0, 0, 0, type.length, ...type, 0, 0, 0, 9, 0, 1, 0, 0, 0, 0, 128, 0)
    client.on('session', (accept) => {
      const session = accept()
      for (const step of ['exec', 'pty', 'shell']) session.on(step, (start: () => void) => start())
    })
  })
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)], agentForward: { mode: 'auth-key' } })
  const answer = async (): Promise<string | undefined> => {
    const before = answers.length
    ask()
    await expect.poll(() => answers.length).toBeGreaterThan(before)
    return answers.at(-1)
  }
  void core.methods['exec.run']({ connId, command: 'cat' }).catch(() => {})
  expect(await answer()).toBe('refused')
  const { sid } = await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
  expect(await answer()).toBe('opened')
  await core.methods['stream.close']({ sid })
  await expect.poll(answer).toBe('refused')
})

test('as TinySSH: whatever it sends keeps the connection alive, and "unimplemented" refuses a forward', async () => {
  const [IGNORE, UNIMPLEMENTED] = [2, 3]
  let pings = 0
  const server = await startScriptedServer(sshd, (client) => {
    protocolOf(client)._handlers.GLOBAL_REQUEST = () => {
      if (++pings <= 3) return send(client, IGNORE, 0, 0, 0, 0)
      // Includes those not answered so far.
      for (let count = pings === 4 ? 4 : 1; count > 0; count--) send(client, UNIMPLEMENTED, 0, 0, 0, 0)
    }
  })
  const keepalive = { intervalSec: 1, countMax: 2 }
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)], keepalive })
  await expect.poll(() => pings).toBeGreaterThanOrEqual(3)
  const rule = { type: 'remote', bindAddress: '', bindPort: 2000, destHost: 'localhost', destPort: 1 } as const
  await expect(core.methods['fwd.start']({ connId, rule })).rejects.toMatchObject({ code: 'FWD_REMOTE_REFUSED' })
  await core.methods['conn.close']({ connId })
})

test('as ProFTPD: a command that was refused gets no signal', async () => {
  const requests: string[] = []
  const server = await startScriptedServer(sshd, (client) => {
    const { _handlers: handlers } = protocolOf(client.on('session', (accept) => accept()))
    const { CHANNEL_REQUEST } = handlers
    handlers.CHANNEL_REQUEST = (...request) => {
      requests.push(request[2])
      CHANNEL_REQUEST(...request)
    }
  })
  const connId = await connectTo(core, server)
  for (const command of ['first', 'second']) {
    await expect(core.methods['exec.run']({ connId, command })).rejects.toMatchObject({ code: 'CHANNEL_OPEN_FAILED' })
  }
  expect(requests).toEqual(['exec', 'exec'])
})

test.each([
  ['a protocol error', 2],
  ['its own wish', 11],
])("a server's reason for disconnecting by %s is not replaced by the reset after it", async (_, code) => {
  const [DISCONNECT, reason] = [1, Buffer.from('Idle for too long')]
  const server = await startScriptedServer(sshd, (client, socket) => {
    client.on('session', () => {
      socket.removeAllListeners('end').prependOnceListener('end', () => socket.resetAndDestroy())
      send(client, DISCONNECT, 0, 0, 0, code, 0, 0, 0, reason.length, ...reason, 0, 0, 0, 0)
    })
  })
  const connId = await connectTo(core, server)
  await expect(core.methods['sftp.open']({ connId })).rejects.toThrow(String(reason))
})

test('an RSA key logs in where only rsa-sha2-512 is taken', async () => {
  const config = ['PubkeyAcceptedAlgorithms rsa-sha2-512', `AuthorizedKeysFile ${rsaKey}.pub`]
  const server = await startSshServer({ config })
  onTestFinished(() => server.stop())
  const { hops } = await core.methods['conn.open']({ hops: [withRsaKey(server, false)] })
  expect(hops).toMatchObject([{ auth: 'publickey' }])
})

test.each([
  ['SHA-2', false, 'sha512'],
  ['SHA-1 under "legacy"', true, undefined],
])('a server that names no signature algorithms gets %s', async (_, legacy, hash) => {
  const hashes = new Set<string | undefined>()
  const server = await startScriptedServer(sshd, (client, socket) => {
    socket.on('data', () => (protocolOf(client)._kex.remoteExtInfoEnabled = false))
    client.on('authentication', (attempt) => {
      if (attempt.method !== 'publickey') return attempt.reject(['publickey'])
      hashes.add(attempt.hashAlgo)
      attempt.accept()
    })
  })
  await core.methods['conn.open']({ hops: [withRsaKey(server, legacy)] })
  expect([...hashes]).toEqual([hash])
})

test('a wrong code can be tried again, also where a round without prompts says that it was wrong', async () => {
  const server = await startScriptedServer(sshd, (client) => {
    client.on('authentication', (attempt) => {
      if (attempt.method !== 'keyboard-interactive') return attempt.reject(['keyboard-interactive'])
      attempt.prompt([{ prompt: 'Code:', echo: false }], ([code]) => {
        if (code === 'right') attempt.accept()
        else attempt.prompt([], 'Wrong code', () => attempt.reject(['keyboard-interactive']))
      })
    })
  })
  const codes = ['wrong', 'right']
  core.setReverseHandler('auth.prompt', ({ prompts }) => ({ answers: prompts.map(() => codes.shift()!) }))
  const { auth, ...hop } = hopTo(server)
  await core.methods['conn.open']({ hops: [{ ...hop, auth: { ...auth, keys: [], allowPrompt: true } }] })
  expect(codes).toEqual([])
})

test('plain zlib is among the old algorithms', async () => {
  const server = await startScriptedServer(sshd, () => {}, { algorithms: { compress: ['zlib'] } })
  const open = (legacy: boolean): Promise<unknown> => core.methods['conn.open']({ hops: [withRsaKey(server, legacy)] })
  await expect(open(false)).rejects.toMatchObject({
    code: 'ALGORITHM_NEGOTIATION_FAILED',
    details: { said: 'C->S compression: zlib' },
  })
  await open(true)
})

test('as a server that waits for a phone: the login may take longer than the limit for reaching it', async () => {
  const server = await startScriptedServer(sshd, (client) => {
    client.on('authentication', (attempt) => {
      if (attempt.method === 'none') attempt.reject(['keyboard-interactive'])
      else setTimeout(() => attempt.accept(), 1500)
    })
  })
  const auth = { username: 'ann', allowPrompt: true }
  const { connId } = await core.methods['conn.open']({ hops: [{ ...hopTo(server), auth }], connectTimeoutMs: 1000 })
  await core.methods['conn.close']({ connId })
})

test.each([
  ['Lykilorð: ', 'password', []],
  ['Verification code: ', 'keyboard-interactive', ['Verification code: ']],
])('as a server that asks %j and takes passwords: the login is by %s', async (prompt, method, expected) => {
  const server = await startScriptedServer(sshd, (client) => {
    client.on('authentication', (attempt) => {
      if (attempt.method === 'password' && attempt.password === 'secret') attempt.accept()
      else if (attempt.method !== 'keyboard-interactive') attempt.reject(['keyboard-interactive', 'password'])
      else attempt.prompt([{ prompt, echo: false }], () => attempt.accept())
    })
  })
  const asked: string[] = []
  core.setReverseHandler('auth.prompt', ({ prompts }) => {
    asked.push(...prompts.map((question) => question.prompt))
    return { answers: ['123456'] }
  })
  const auth = { username: 'ann', password: 'secret', allowPrompt: true }
  const { connId, hops } = await core.methods['conn.open']({ hops: [{ ...hopTo(server), auth }] })
  expect([hops[0]!.auth, asked]).toEqual([method, expected])
  await core.methods['conn.close']({ connId })
})

test('a server that never stops talking before the login is heard for a while', async () => {
  const [BANNER, text] = [53, Buffer.from('Please wait')]
  const server = await startScriptedServer(sshd, (client) => {
    client.on('authentication', (attempt) => {
      for (let count = 0; count < 2000; count++) send(client, BANNER, 0, 0, 0, text.length, ...text, 0, 0, 0, 0)
      attempt.accept()
    })
  })
  const heard = { 'conn.said': 0, 'conn.log': 0 }
  for (const kind of ['conn.said', 'conn.log'] as const) onTestFinished(core.onNotification(kind, () => heard[kind]++))
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)], verbose: true })
  expect(heard['conn.said']).toBeGreaterThan(100)
  expect(heard['conn.said'] + heard['conn.log']).toBeLessThan(1000)
  await core.methods['conn.close']({ connId })
})

test('an expired password: two new ones that differ are told apart', async () => {
  const server = await startScriptedServer(sshd, (client) => {
    client.on('authentication', (attempt) => {
      if (attempt.method !== 'password') return attempt.reject(['password'])
      return attempt.requestChange('It has expired', (next) => (next === 'new' ? attempt.accept() : attempt.reject()))
    })
  })
  const answers = [['old'], ['new', 'now'], ['new', 'new']]
  const differ: unknown[] = []
  core.setReverseHandler('auth.prompt', (question) => {
    differ.push(question.differ)
    return { answers: answers.shift()! }
  })
  const auth = { username: 'ann', allowPrompt: true }
  const { connId } = await core.methods['conn.open']({ hops: [{ ...hopTo(server), auth }] })
  expect(differ).toEqual([undefined, undefined, true])
  await core.methods['conn.close']({ connId })
})

test.each([
  ['and keeps the connection', false],
  ['and hangs up', true],
])('as a router: a shell that ends without an exit status %s has ended', async (_, hangsUp) => {
  const server = await startScriptedServer(sshd, (client) => {
    client.on('session', (accept) => {
      const session = accept()
      session.on('pty', (allow) => allow())
      session.on('shell', (allow) => {
        const channel = allow()
        channel.once('data', () => {
          channel.close()
          if (hangsUp) client.end()
        })
      })
    })
  })
  const connId = await connectTo(core, server)
  const { sid } = await core.methods['shell.open']({ connId, termType: 'xterm', cols: 80, rows: 24 })
  const stream = core.stream(sid)
  stream.write('exit\r')
  expect(await stream.exited).toEqual({ reason: 'exited' })
})

test('open files cause no traffic while idle, even if a jump host answers each packet', async () => {
  const WINDOW_ADJUST = 93
  let packets = 0
  const jumpHost = await startScriptedServer(sshd, (client) => {
    client.on('tcpip', (accept, _reject, { destIP, destPort }) => {
      const channel = accept()
      const onward = connect(destPort, destIP).on('error', () => {})
      channel.pipe(onward).pipe(channel)
      channel.on('data', () => {
        packets++
        send(client, WINDOW_ADJUST, 0, 0, 0, 0, 0, 0, 0, 0)
      })
    })
  })
  const { connId } = await core.methods['conn.open']({ hops: [hopTo(jumpHost), hopTo(sshd)] })
  await core.methods['sftp.open']({ connId })
  const elsewhere = await filesOf(core, sshd)
  const packetsMeanwhile = async (): Promise<number> => {
    const before = packets
    for (let round = 0; round < 20; round++) await core.methods['fs.stat']({ target: elsewhere, path: '/' })
    return packets - before
  }
  await expect.poll(packetsMeanwhile).toBe(0)
})
