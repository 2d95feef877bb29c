/*
 * Starts real servers in temporary folders and talks to them as a command does: it connects, sends
 * a hello and a request, and collects lines until the connection closes. The ports are stubs that
 * accept a single token with the scopes a test gives it, so that a test can choose whether a call
 * is refused, succeeds or fails in its handler. Servers started through the shared helper are
 * closed when the test finishes. The last test also covers how the run folder is chosen from the
 * environment.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { cliRunDir, cliRunDirs, parseEndpointFile, proofMatches } from '../link/endpoint.js'
import type { CliPorts } from './request.ts'
import { type CliServerOptions, createCliServer } from './server.ts'

/**
 * The nonce is 32 bytes of 0xab, which the first test repeats to check the proof.
 */
const HELLO = `{"v":1,"hello":"${'ab'.repeat(32)}"}\n`
const TOKEN = 'vlm_a secret token'
const view = { id: 'id', name: 'Backup', createdAt: 0, expiresAt: 1, lastUsedAt: null, folder: null, expired: false }

function ports(scopes: ('hosts' | 'sftp' | 'read-only' | 'run')[] = ['hosts']): CliPorts {
  // The message quotes the token on purpose, so that a test can see it masked in the answer.
  const fail = () => Promise.reject(new Error(`it quotes ${TOKEN}`))
  const skipped = async () => ({ skipped: true })
  return {
    auth: async (token) =>
      token === TOKEN ? { ok: true, token: { ...view, scopes } } : { ok: false, reason: 'unknown' },
    handlers: {
      'hosts.list': async () => ({ hosts: [], leftOut: 0 }),
      'terminal.open': fail,
      'snippet.run': fail,
      'sftp.get': skipped,
      'sftp.put': skipped,
    },
  }
}

async function listening(options: Partial<CliServerOptions> = {}) {
  const dir = options.dir ?? join(temporaryFolder(), 'run')
  // `options` comes last, so a test can replace single ports, such as `handlers`, and keep the
  // rest.
  const server = createCliServer({ dir, ...ports(), ...options })
  await server.listen()
  // Runs even if the test has closed the server itself: a second `close` returns at once.
  onTestFinished(() => server.close())
  return { server, dir }
}

/** Returns all lines that the server sends until it closes the connection. */
function exchange(endpoint: string, ...pieces: (string | Buffer)[]): Promise<string[]> {
  // Resolves only on "close", so a server that never ended the connection would make the test time
  // out. The last line break leaves an empty string after the split, which the filter removes.
  return new Promise((resolve, reject) => {
    let text = ''
    const socket = connect(endpoint, () => pieces.forEach((piece) => socket.write(piece)))
    socket.on('data', (data) => (text += String(data)))
    socket.on('error', reject).on('close', () => resolve(text.split('\n').filter(Boolean)))
  })
}

const request = (op: string, args: object = {}, token = TOKEN) => `${JSON.stringify({ v: 1, token, op, args })}\n`
const get = (overwrite: boolean) =>
  request('sftp.get', { host: 'web', remotePath: 'file', localDir: '/folder', overwrite })

test('the server proves its identity, then answers one request, however it is split into chunks', async () => {
  const { server, dir } = await listening()
  const { endpoint, key } = parseEndpointFile(
    readFileSync(join(dir, 'cli-endpoint.json'), 'utf8'),
    dir,
    process.platform,
  )
  expect(endpoint).toBe(server.endpoint)
  // The folder is only open to its owner, and so are the socket and the endpoint file in it.
  expect([dir, endpoint, join(dir, 'cli-endpoint.json')].map((path) => statSync(path).mode & 0o777)).toEqual([
    0o700, 0o600, 0o600,
  ])
  // The ü takes two bytes in UTF-8, so sending single bytes also splits a character. The server
  // has to join the bytes of a line before it decodes them.
  const bytes = Buffer.from(HELLO + request('terminal.open', { host: 'grün' }))
  // The stub token only has `hosts`, and `terminal.open` needs `connect`: hence the `FORBIDDEN`
  // below, which also shows that the arguments were read correctly.
  const [proof = '', answer = '', ...rest] = await exchange(endpoint, ...Array.from(bytes, (byte) => Buffer.of(byte)))
  expect(proofMatches(proof, key, Buffer.alloc(32, 0xab), endpoint)).toBe(true)
  expect(JSON.parse(answer)).toMatchObject({ ok: false, error: { code: 'FORBIDDEN' } })
  expect(rest).toEqual([])

  await server.close()
  // Closing removes both the socket and the endpoint file.
  expect(readdirSync(dir)).toEqual([])
})

// The first two cases fail at the hello, so they get no proof. The bad argument comes with an
// unknown token, and `BAD_REQUEST` shows that arguments are checked first. The line of 65,537
// spaces is one byte over the limit and has an end; the one of 300,000 has none, and is refused
// once more than 262,144 bytes were dropped.
test.each([
  ['no hello', request('whoami'), 'BAD_REQUEST', /does not match the running Velmarch/],
  ['a hello in capitals', HELLO.toUpperCase(), 'BAD_REQUEST', /does not match the running Velmarch/],
  [
    'a fifth member',
    `${HELLO}{"v":1,"token":"","op":"whoami","args":{},"x":1}\n`,
    'BAD_REQUEST',
    /exactly v, token, op, args/,
  ],
  [
    'a bad argument, whatever the token',
    HELLO + request('hosts.list', { all: true }, 'x'),
    'BAD_REQUEST',
    /exactly nothing/,
  ],
  ['a line beyond 64 KiB', `${HELLO}${' '.repeat(65_537)}\n`, 'BAD_REQUEST', /too large/],
  ['a line without an end', HELLO + ' '.repeat(300_000), 'BAD_REQUEST', /too large/],
  ['an unknown token', HELLO + request('whoami', {}, 'vlm_other'), 'UNAUTHORIZED', /may have been revoked/],
  ['a scope that the token lacks', HELLO + get(false), 'FORBIDDEN', /needs the sftp scope\.$/],
])('%s is refused', async (_, sent, code, message) => {
  const { server } = await listening()
  // The answer is the last line, whether or not a proof came before it.
  const answer = JSON.parse((await exchange(server.endpoint!, sent)).at(-1)!)
  expect(answer).toEqual({ ok: false, error: { code, message: expect.stringMatching(message) } })
})

test('a read-only token can download files but not upload them, and no error contains the token', async () => {
  const told: string[] = []
  const { server } = await listening({
    ...ports(['sftp', 'run', 'read-only']),
    onError: (_, error) => told.push(error.message),
  })
  const ask = async (line: string) => JSON.parse((await exchange(server.endpoint!, HELLO + line))[1]!)
  expect(await ask(get(false))).toEqual({ ok: true, result: { skipped: true } })
  expect(await ask(get(true))).toMatchObject({ error: { message: expect.stringContaining('--overwrite') } })
  // The token has the `run` scope, so only `read-only` can be the reason for this refusal.
  expect(await ask(request('snippet.run', { snippet: 's', hosts: ['h'], vars: {} }))).toMatchObject({
    error: { message: expect.stringContaining('without read-only') },
  })

  // Without `read-only` the same call reaches its handler, which rejects with a message that
  // quotes the token.
  const { server: other } = await listening(ports(['run']))
  const [, failed] = await exchange(
    other.endpoint!,
    HELLO + request('snippet.run', { snippet: 's', hosts: ['h'], vars: {} }),
  )
  expect(JSON.parse(failed!)).toEqual({
    ok: false,
    error: { code: 'FAILED', message: expect.stringMatching(/^it quotes \*+$/) },
  })
})

test('an operation is told if its command disconnects, and a silent command is disconnected', async () => {
  const gone = Promise.withResolvers<void>()
  const started = Promise.withResolvers<void>()
  const { server } = await listening({
    handlers: {
      ...ports().handlers,
      'hosts.list': (_, { signal }) => {
        // The handler only finishes when its signal aborts, so the test would hang if a disconnect
        // were not passed on.
        signal.addEventListener('abort', () => gone.resolve())
        started.resolve()
        return gone.promise
      },
    },
  })
  const socket = connect(server.endpoint!, () => socket.write(HELLO + request('hosts.list')))
  // Waits until the handler runs. Destroying the socket earlier could end the connection before
  // the request was read.
  await started.promise
  socket.destroy()
  await gone.promise

  // Nothing is sent here, so the server closes the connection after 20 ms without writing a line.
  const { server: impatient } = await listening({ requestTimeoutMs: 20 })
  expect(await exchange(impatient.endpoint!)).toEqual([])
})

test('connections that stay open after their response do not block others', async () => {
  const { server } = await listening({ requestTimeoutMs: 200 })
  // As many connections as the server accepts at once, so that together they take every place.
  for (let count = 0; count < 16; count++) {
    // `allowHalfOpen` keeps this side open after the server has ended its own, so the connection
    // lasts until the server destroys it.
    const socket = connect({ path: server.endpoint!, allowHalfOpen: true })
    socket.on('error', () => {}).write('no hello\n')
    await new Promise((resolve) => socket.once('data', resolve).once('close', resolve))
    onTestFinished(() => void socket.destroy())
  }
  // While all places are taken, an attempt gives no lines or an error, which counts as none. Two
  // lines, the proof and the answer, mean that a place became free.
  await expect.poll(() => exchange(server.endpoint!, HELLO + request('whoami')).catch(() => [])).toHaveLength(2)
})

test('a second instance does not disturb the first, and replaces the files of a killed one', async () => {
  const { dir } = await listening()
  await expect(createCliServer({ dir, ...ports() }).listen()).rejects.toThrow('Another Velmarch is already running')

  // Imitates what a killed instance leaves: a folder that others can read, and an endpoint file
  // that names a socket nobody listens on.
  const left = join(temporaryFolder(), 'run')
  mkdirSync(left, { mode: 0o755 })
  const stale = join(left, `cli-${'0'.repeat(32)}.sock`)
  writeFileSync(join(left, 'cli-endpoint.json'), JSON.stringify({ v: 1, endpoint: stale, key: '0'.repeat(64) }))
  // A socket in use that the endpoint file does not name. Cleaning up must leave it alone.
  const living = join(left, `cli-${'1'.repeat(32)}.sock`)
  const other = createServer().listen(living)
  onTestFinished(() => void other.close())
  await new Promise((resolve) => other.once('listening', resolve))
  const { server } = await listening({ dir: left })
  expect([existsSync(living), statSync(left).mode & 0o777]).toEqual([true, 0o700])
  expect(server.endpoint).not.toBe(living)
})

test('the run folder is normalized, and must not be a link', async () => {
  const home = temporaryFolder()
  const at = (env: Record<string, string>, platform = 'linux') => cliRunDir({ platform, env, home })
  expect(at({ VELMARCH_CLI_DIR: '/tmp/run/' })).toBe('/tmp/run')
  // A relative `VELMARCH_CLI_DIR` is ignored, and the next choice is used.
  expect(at({ VELMARCH_CLI_DIR: 'run', XDG_RUNTIME_DIR: '/run/user/1' })).toBe('/run/user/1/velmarch')
  // `XDG_RUNTIME_DIR` does not count on macOS.
  expect(at({ XDG_RUNTIME_DIR: '/run/user/1' }, 'darwin')).toBe(`${home}/.velmarch`)
  expect(cliRunDirs({ platform: 'linux', env: {}, home, uid: 0 })).toEqual([
    '/run/user/0/velmarch',
    `${home}/.velmarch`,
  ])

  const link = join(home, 'link')
  symlinkSync(home, link)
  await expect(createCliServer({ dir: link, ...ports() }).listen()).rejects.toThrow('is a symbolic link')
  chmodSync(home, 0o700)
  // The folder name has 90 bytes, the slash 1 and the name of the socket 41. These 132 are over
  // the limit even before the path of `home` is added.
  await expect(createCliServer({ dir: join(home, 'x'.repeat(90)), ...ports() }).listen()).rejects.toThrow('too long')
})
