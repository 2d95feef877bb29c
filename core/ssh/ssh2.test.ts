import { createRequire } from 'node:module'
import { type AddressInfo, createServer } from 'node:net'
import type { Server, ServerConfig } from 'ssh2'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { connectTo, hopTo, startCore } from '../../test/core.ts'
import { type SshServer, startSshServer } from '../../test/sshd.ts'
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

test('a shell whose end comes in one piece with its start has exited', async () => {
  const listener = createServer((socket) => {
    const server = new library.Server({ hostKeys: [old.privateKey] }).on('connection', (client) => {
      client.on('error', () => {}).on('authentication', (attempt) => attempt.accept())
      client.on('session', (open) => {
        const session = open().on('pty', (accept) => accept())
        session.on('shell', (accept) => {
          socket.cork()
          const shell = accept()
          shell.exit(7)
          shell.end(() => socket.uncork())
        })
      })
    })
    server.injectSocket(socket)
  })
  await new Promise<void>((resolve) => listener.listen(0, '127.0.0.1', resolve))
  const connId = await connectTo(core, { ...old, port: (listener.address() as AddressInfo).port })
  const { sid } = await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
  expect(await core.stream(sid).exited).toEqual({ reason: 'exited', exitCode: 7 })
  await core.methods['conn.close']({ connId, force: true })
  listener.close()
})
