import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { startCore } from '../../test/core/core.ts'

const PASSPHRASE = 'correct horse ☂'
const PUBLIC_KEY = 'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIIjJZPxWosWtqMKY4/4B9Gv3TvcNdq8f1s6tBTl0w+uP hi there'
const folder = mkdtempSync(join(tmpdir(), 'velmarch-keys-'))
const at = (name: string): string => join(folder, name)
const writeKey = (text: string): string => {
  const file = join(mkdtempSync(at('key-')), 'key')
  writeFileSync(file, `${text}\n`, { mode: 0o600 })
  return file
}
const run = (program: string, ...args: string[]): string =>
  execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim()
const bodyOf = (line: string): string => line.split(' ').slice(0, 2).join(' ')

let core: CoreClient
beforeAll(async () => {
  core = await startCore()
})
afterAll(() => {
  core.close()
  rmSync(folder, { recursive: true })
})

const TYPES = {
  ed25519: { bits: 256, args: ['-t', 'ed25519'], formats: ['openssh', 'ppk2', 'ppk3'] },
  'ecdsa-p256': {
    bits: 256,
    args: ['-t', 'ecdsa', '-b', '256'],
    formats: ['openssh', 'sec1', 'pkcs8', 'ppk2', 'ppk3'],
  },
  'ecdsa-p384': {
    bits: 384,
    args: ['-t', 'ecdsa', '-b', '384'],
    formats: ['openssh', 'sec1', 'pkcs8', 'ppk2', 'ppk3'],
  },
  'ecdsa-p521': {
    bits: 521,
    args: ['-t', 'ecdsa', '-b', '521'],
    formats: ['openssh', 'sec1', 'pkcs8', 'ppk2', 'ppk3'],
  },
  rsa: { bits: 2048, args: ['-t', 'rsa', '-b', '2048'], formats: ['openssh', 'pkcs1', 'pkcs8', 'ppk2', 'ppk3'] },
}
type TypeName = keyof typeof TYPES

/** Creates a key with OpenSSH or PuTTY. Returns the file's text and the public line. */
function makeFile(type: TypeName, format: string, passphrase = ''): { data: string; publicKey: string } {
  const name = mkdtempSync(at(`${type}.${format}.`))
  const file = join(name, 'key')
  const isPutty = format.startsWith('ppk')
  const form = { openssh: 'RFC4716', pkcs8: 'PKCS8' }[format] ?? 'PEM'
  const options = isPutty ? ['-N', ''] : ['-m', form, '-N', passphrase]
  run('ssh-keygen', '-q', ...TYPES[type].args, '-C', 'ann at home', ...options, '-f', file)
  if (isPutty) {
    writeFileSync(`${file}.passphrase`, passphrase)
    const version = ['--ppk-param', `version=${format.at(-1)}`]
    run('puttygen', file, '-O', 'private', ...version, '--new-passphrase', `${file}.passphrase`, '-o', file)
  }
  return { data: readFileSync(file, 'utf8'), publicKey: readFileSync(`${file}.pub`, 'utf8').trim() }
}

test.each(Object.keys(TYPES) as TypeName[])('%s keys are read in every format', async (keyType) => {
  const { bits, formats } = TYPES[keyType]
  for (const format of formats) {
    const { data, publicKey } = makeFile(keyType, format)
    const { normalizedPrivateKey, fingerprintSha256, ...info } = await core.methods['keys.parse']({ data })
    // The older formats have no comment.
    const hasComment = format === 'openssh' || format.startsWith('ppk')
    expect(info, format).toEqual({
      keyType,
      bits,
      format,
      encrypted: false,
      ...(hasComment ? { comment: 'ann at home', publicKey } : { comment: '', publicKey: bodyOf(publicKey) }),
    })
    expect(run('ssh-keygen', '-lf', writeKey(publicKey))).toContain(` ${fingerprintSha256} `)
    expect(normalizedPrivateKey !== undefined).toBe(format.startsWith('ppk'))
    if (normalizedPrivateKey) expect(run('ssh-keygen', '-y', '-f', writeKey(normalizedPrivateKey))).toBe(publicKey)
  }
})

test.each<[TypeName, string]>([
  ['ed25519', 'openssh'],
  ['rsa', 'pkcs1'],
  ['ecdsa-p384', 'sec1'],
  ['ecdsa-p256', 'pkcs8'],
  ['rsa', 'ppk2'],
  ['ecdsa-p521', 'ppk3'],
])('an encrypted key is opened: %s as %s', async (type, format) => {
  const { data, publicKey } = makeFile(type, format, PASSPHRASE)
  const parse = core.methods['keys.parse']
  const { normalizedPrivateKey, ...info } = await parse({ data, passphrase: PASSPHRASE })
  expect(info).toMatchObject({ format, encrypted: true, publicKey: expect.stringContaining(bodyOf(publicKey)) })
  if (normalizedPrivateKey) {
    expect(run('ssh-keygen', '-y', '-P', PASSPHRASE, '-f', writeKey(normalizedPrivateKey))).toBe(publicKey)
  }
  await expect(parse({ data, passphrase: 'wrong' })).rejects.toMatchObject({ code: 'KEY_PASSPHRASE_WRONG' })
  const closed = parse({ data })
  if (format === 'openssh')
    await expect(closed).resolves.toEqual({ ...info, comment: '', publicKey: bodyOf(publicKey) })
  else await expect(closed).rejects.toMatchObject({ code: 'KEY_PASSPHRASE_REQUIRED' })
})

test.each(['ed25519', 'ecdsa', 'rsa'] as const)(
  'other programs read a new %s key, also after a change',
  async (type) => {
    const key = await core.methods['keys.generate']({ type, comment: 'new one', passphrase: PASSPHRASE })
    expect(key.encrypted).toBe(true)
    const file = writeKey(key.privateKey)
    expect(run('ssh-keygen', '-y', '-P', PASSPHRASE, '-f', file)).toBe(key.publicKey)
    writeFileSync(`${file}.passphrase`, PASSPHRASE)
    expect(run('puttygen', file, '-L', '--old-passphrase', `${file}.passphrase`)).toBe(key.publicKey)

    const change = { privateKey: key.privateKey, oldPassphrase: PASSPHRASE }
    const { privateKey } = await core.methods['keys.changePassphrase'](change)
    expect(run('ssh-keygen', '-y', '-P', '', '-f', writeKey(privateKey))).toBe(key.publicKey)
  },
)

test('opening an encrypted key does not block other requests', async () => {
  const { data } = makeFile('ed25519', 'openssh', PASSPHRASE)
  const order: string[] = []
  const slow = core.methods['keys.parse']({ data, passphrase: PASSPHRASE }).then(() => order.push('key'))
  await core.methods['keys.fingerprint']({ publicKey: PUBLIC_KEY }).then(() => order.push('other'))
  await slow
  expect(order).toEqual(['other', 'key'])
})

test('fingerprints are the same as those of OpenSSH', async () => {
  const file = writeKey(PUBLIC_KEY)
  const [bits, md5] = run('ssh-keygen', '-E', 'md5', '-lf', file).split(' ')
  const [, sha256] = run('ssh-keygen', '-lf', file).split(' ')
  const facts = { sha256, md5, bits: Number(bits), keyType: 'ed25519' }
  await expect(core.methods['keys.fingerprint']({ publicKey: PUBLIC_KEY })).resolves.toEqual(facts)
})

/** Two billion rounds of PBKDF2, and hours of scrypt in little memory. */
const ENDLESS = [
  'MG0wWQYJKoZIhvcNAQUNMEwwKwYJKoZIhvcNAQUMMB4ECAAAAAAAAAAAAgR/////MAwGCCqGSIb3DQIJBQAwHQYJYIZIAWUDBAEqBBAAAAAAAAAAAAAAAAAAAAAABBAAAAAAAAAAAAAAAAAAAAAA',
  'MGYwUgYJKoZIhvcNAQUNMEUwJAYJKwYBBAHaRwQLMBcECAAAAAAAAAAAAgMCAAACAQECAwEAADAdBglghkgBZQMEASoEEAAAAAAAAAAAAAAAAAAAAAAEEAAAAAAAAAAAAAAAAAAAAAA=',
]

test('an invalid or unsupported key is refused with its reason', async () => {
  const { data, publicKey } = makeFile('ed25519', 'openssh')
  // Damages the last byte of the secret, which stands before the last copy of the public key.
  const bytes = Buffer.from(data.replace(/-----.*-----/g, ''), 'base64')
  bytes[bytes.lastIndexOf(Buffer.from(publicKey.split(' ')[1]!, 'base64').subarray(-32)) - 1]! ^= 1
  const damaged = `-----BEGIN OPENSSH PRIVATE KEY-----\n${bytes.toString('base64')}\n-----END OPENSSH PRIVATE KEY-----`
  const dsa = run('openssl', 'dsaparam', '-genkey', '-noout', '1024')
  const cases: [text: string, code: string][] = [
    ['', 'KEY_PARSE_FAILED'],
    [PUBLIC_KEY, 'KEY_PARSE_FAILED'],
    [data.slice(0, 200), 'KEY_PARSE_FAILED'],
    [data.replace(/\n.*\n-----END/, '\n-----END'), 'KEY_PARSE_FAILED'],
    [damaged, 'KEY_PARSE_FAILED'],
    [makeFile('ed25519', 'ppk3').data.replace('ann', 'eve'), 'KEY_PARSE_FAILED'],
    [makeFile('rsa', 'pkcs8', PASSPHRASE).data.replace(/\n.*\n-----END/, '\n-----END'), 'KEY_PARSE_FAILED'],
    [run('openssl', 'genpkey', '-algorithm', 'ed448'), 'KEY_UNSUPPORTED'],
    [dsa, 'KEY_UNSUPPORTED'],
    [data.replaceAll('OPENSSH', 'DSA'), 'KEY_UNSUPPORTED'],
    ...ENDLESS.map((body): [string, string] => [
      `-----BEGIN ENCRYPTED PRIVATE KEY-----\n${body}\n-----END ENCRYPTED PRIVATE KEY-----`,
      'KEY_UNSUPPORTED',
    ]),
  ]
  for (const [text, code] of cases) {
    await expect(core.methods['keys.parse']({ data: text, passphrase: PASSPHRASE }), text).rejects.toMatchObject({
      code,
    })
  }
})

test('a comment cannot add a second line to authorized_keys', async () => {
  const comment = `ann\n${PUBLIC_KEY}`
  const { publicKey } = await core.methods['keys.generate']({ type: 'ed25519', comment })
  expect(publicKey).not.toContain('\n')
})

test('the keys of an agent are listed', async () => {
  const { data, publicKey } = makeFile('rsa', 'openssh')
  const path = at('agent')
  const agent = spawn('ssh-agent', ['-D', '-a', path], { stdio: ['ignore', 'pipe', 'ignore'] })
  try {
    await once(agent.stdout, 'data')
    execFileSync('ssh-add', ['-q', writeKey(data)], { env: { SSH_AUTH_SOCK: path } })
    const { sha256: fingerprint } = await core.methods['keys.fingerprint']({ publicKey })
    const keys = [{ keyType: 'ssh-rsa', fingerprint, comment: 'ann at home' }]
    await expect(core.methods['agent.list']({ path })).resolves.toEqual({ keys })
  } finally {
    agent.kill()
  }
  await once(agent, 'close')
  await expect(core.methods['agent.list']({ path })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('no hardware key store is reported', async () => {
  await expect(core.methods['hwkey.list']({})).resolves.toEqual({ keys: [] })
  await expect(core.methods['hwkey.generate']({})).rejects.toMatchObject({ code: 'KEY_UNSUPPORTED' })
})
