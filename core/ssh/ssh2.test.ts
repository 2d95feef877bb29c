import { createRequire } from 'node:module'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import type { Server, ServerChannel, ServerConfig } from 'ssh2'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { StreamState } from '#rpc/stream'
import { connectTo, hopTo, startCore } from '../../test/core/core.ts'
import { type SshServer, startSshServer } from '../../test/servers/sshd.ts'
import { algorithmsOf } from './algorithms.ts'

const require = createRequire(import.meta.url)
const library = require('ssh2') as { Server: new (config: ServerConfig) => Server }

let core: CoreClient
let old: SshServer
beforeAll(async () => {
  const config = ['KexAlgorithms diffie-hellman-group14-sha1', 'Ciphers aes128-cbc', 'MACs hmac-sha1']
  ;[core, old] = await Promise.all([startCore(), startSshServer({ config })])
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
})
afterAll(async () => {
  core.close()
  await old.stop()
})

test('the native ciphers are there: without them everything runs at half its speed', () => {
  expect(require('ssh2/lib/protocol/crypto.js')).toHaveProperty('bindingAvailable', true)
})

test('old algorithms are offered on request alone', async () => {
  const hop = hopTo(old)
  await expect(core.methods['conn.open']({ hops: [hop] })).rejects.toMatchObject({
    code: 'ALGORITHM_NEGOTIATION_FAILED',
  })
  const { negotiated } = await core.methods['conn.open']({ hops: [{ ...hop, algorithms: { legacy: true } }] })
  expect(negotiated).toMatchObject({ kex: 'diffie-hellman-group14-sha1', cipher: 'aes128-cbc', mac: 'hmac-sha1' })
})

test('algorithms by preference', () => {
  const postQuantum = 'mlkem768x25519-sha256'
  expect(algorithmsOf().kex[0]).toBe(postQuantum)
  expect(algorithmsOf({ pqc: false, legacy: true }).kex).not.toContain(postQuantum)
  expect(algorithmsOf().serverHostKey).not.toContain('ssh-rsa')
  expect(algorithmsOf({ ciphers: ['unheard-of', 'aes256-ctr'] }).cipher).toEqual(['aes256-ctr'])
  expect(() => algorithmsOf({ kex: ['unheard-of'] })).toThrow('unheard-of')
})

test('an expired password is changed on the way in', async () => {
  const seen: unknown[] = []
  const server = new library.Server({ hostKeys: [old.privateKey] }).on('connection', (client) => {
    client.on('error', () => {})
    client.on('authentication', (attempt) => {
      if (attempt.method !== 'password') return attempt.reject(['password'])
      seen.push(attempt.password)
      attempt.requestChange('Your password has expired', (next) => {
        seen.push(next)
        attempt.accept()
      })
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const answers = [
    ['new', 'mistyped'],
    ['new', 'new'],
  ]
  core.setReverseHandler('auth.prompt', ({ instruction, prompts }) => {
    seen.push([instruction, prompts.length])
    return { answers: answers.shift()! }
  })
  const endpoint = { host: '127.0.0.1', port: (server.address() as AddressInfo).port }
  const auth = { username: 'ann', password: 'old', allowPrompt: true }
  const { connId } = await core.methods['conn.open']({ hops: [{ label: 'old', endpoint, auth }] })
  const question = ['Your password has expired', 2]
  expect(seen).toEqual(['old', question, question, 'new'])
  await core.methods['conn.close']({ connId, force: true })
  server.close()
})

/** A shell on a server that does what OpenSSH never would. */
async function shellOf(onShell: (accept: () => ServerChannel, socket: Socket) => void): Promise<StreamState> {
  const listener = createServer((socket) => {
    const server = new library.Server({ hostKeys: [old.privateKey] }).on('connection', (client) => {
      client.on('error', () => {}).on('authentication', (attempt) => attempt.accept())
      client.on('session', (open) => {
        const session = open().on('pty', (accept) => accept())
        session.on('shell', (accept) => onShell(accept, socket))
      })
    })
    server.injectSocket(socket)
  })
  await new Promise<void>((resolve) => listener.listen(0, '127.0.0.1', resolve))
  const connId = await connectTo(core, { ...old, port: (listener.address() as AddressInfo).port })
  onTestFinished(async () => {
    await core.methods['conn.close']({ connId, force: true })
    listener.close()
  })
  const { sid } = await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
  return core.stream(sid)
}

test('a shell whose end comes in one piece with its start has exited', async () => {
  const stream = await shellOf((accept, socket) => {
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
  stream.onData((chunk) => {
    bytes += chunk.length
    return resume.promise
  })
  await expect.poll(() => bytes).toBeGreaterThan(1_000_000)
  // Each answer is a turn of the core in which it could have taken more.
  for (let turn = 0; turn < 50; turn++) await stream.resize(80, 24)
  expect(sent * piece.length).toBeLessThan(7_000_000)
  resume.resolve()
  await stream.exited
  expect(bytes).toBe(pieces * (piece.length + 1))
})
