/*
 * Drives the security key methods through one core, whose `SSH_SK_PROVIDER` is what
 * `buildSecurityKey` returned, and checks the keys, logins and failure reasons that come back. The
 * tests share that core and its temporary folder, so a check for leftovers also depends on the
 * earlier tests having cleaned up. The table at the end needs no core: it passes logs straight to
 * `securityKeyError`.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { hopTo, startCore } from '../../test/core/core.ts'
import { buildSecurityKey } from '../../test/core/security-key.ts'
import { startSshServer } from '../../test/servers/sshd.ts'
import { securityKeyError } from './security-key-errors.ts'

const PIN = '1234'
const folder = mkdtempSync(join(tmpdir(), 'velmarch-sk-'))
/** The core's temporary folder, to find what it left behind. */
const scratch = join(folder, 'scratch')
/**
 * `inOwnFolder` starts the names of its folders with this prefix, so other temporary files do not
 * count.
 */
const leftovers = (): string[] => readdirSync(scratch).filter((name) => name.startsWith('velmarch-'))

let core: CoreClient
beforeAll(async () => {
  // The core creates its folders inside this one with `mkdtempSync`, which fails if the parent
  // does not exist.
  execFileSync('mkdir', [scratch])
  core = await startCore({ SSH_SK_PROVIDER: buildSecurityKey(folder), TMPDIR: scratch })
})
afterAll(() => {
  core.close()
  rmSync(folder, { recursive: true })
})

test('a key is created on a security key', async () => {
  const options = { application: 'ssh:work', noTouchRequired: true, verifyRequired: true, pin: PIN }
  const request = { type: 'sk-ed25519', comment: 'blue one', passphrase: 'secret', ...options } as const
  const { privateKey, ...info } = await core.methods['keys.generate'](request)
  expect(info).toMatchObject({ keyType: 'sk-ed25519', bits: 256, comment: 'blue one', encrypted: true })
  const file = join(folder, 'key')
  // ssh-keygen refuses a private key file that other users can read.
  writeFileSync(file, privateKey, { mode: 0o600 })
  expect(execFileSync('ssh-keygen', ['-y', '-P', 'secret', '-f', file], { encoding: 'utf8' }).trim()).toBe(
    info.publicKey,
  )
  // The public blob holds the application as plain text between binary fields. Latin-1 turns each
  // byte into one character, so the binary parts cannot disturb the search.
  expect(Buffer.from(info.publicKey.split(' ')[1]!, 'base64').toString('latin1')).toContain('ssh:work')

  const { keys } = await core.methods['keys.loadSecurityKeys']({ pin: PIN })
  expect(keys).toMatchObject([{ keyType: 'sk-ed25519', comment: 'ssh:stored', encrypted: false }])
  expect(leftovers()).toEqual([])
})

test('a security key logs in, with and without a PIN', async () => {
  const server = await startSshServer()
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
  // Only the second key asks for a PIN. Its first attempt has none and fails with `pinRequired`,
  // the next uses 1111 and fails with `pinInvalid`, and the third succeeds with 1234. The list is
  // therefore empty at the end exactly if both prompts happened.
  const pins = ['1111', PIN]
  core.setReverseHandler('auth.prompt', ({ kind }) => ({ answers: kind === 'security-key-pin' ? [pins.shift()!] : [] }))
  const touched: string[] = []
  core.peer.onNotification<'auth.touch'>('auth.touch', ({ keyRef }) => touched.push(keyRef))
  try {
    for (const verifyRequired of [false, true]) {
      const key = await core.methods['keys.generate']({ type: 'sk-ed25519', verifyRequired, pin: PIN })
      appendFileSync(join(server.folder, 'authorized_keys'), `${key.publicKey}\n`)
      const hop = hopTo(server)
      const keys = [{ keyRef: `verified: ${verifyRequired}`, privateKey: key.privateKey }]
      const { connId } = await core.methods['conn.open']({ hops: [{ ...hop, auth: { ...hop.auth, keys } }] })
      await core.methods['conn.close']({ connId })
    }
  } finally {
    await server.stop()
  }
  // A set, because one login can take several signing attempts and so may report the same key more
  // than once.
  expect(new Set(touched)).toEqual(new Set(['verified: false', 'verified: true']))
  expect([pins, leftovers()]).toEqual([[], []])
})

test('each failure of a security key has its reason', async () => {
  const { 'keys.generate': generate, 'keys.loadSecurityKeys': load } = core.methods
  const verified = { type: 'sk-ed25519', verifyRequired: true } as const
  // Functions rather than promises, so that the requests run one after the other and no rejection
  // occurs before something awaits it.
  const cases: [request: () => Promise<unknown>, reason: string][] = [
    [() => generate(verified), 'pinRequired'],
    [() => generate({ ...verified, pin: '1111' }), 'pinInvalid'],
    [() => load({}), 'pinRequired'],
    [() => load({ pin: '1111' }), 'pinInvalid'],
  ]
  for (const [request, securityKey] of cases) {
    await expect(request()).rejects.toMatchObject({ code: 'KEY_UNSUPPORTED', details: { securityKey } })
  }
  expect(leftovers()).toEqual([])
})

test('a request that is cancelled before the touch leaves nothing behind', async () => {
  const cancelled = new AbortController()
  const request = core.methods['keys.generate']({ type: 'sk-ed25519', application: 'ssh:untouched' }, cancelled)
  // The folder appears once the work has begun. Cancelling earlier could pass without there being
  // anything to clean up.
  await expect.poll(leftovers).toHaveLength(1)
  cancelled.abort()
  await expect(request).rejects.toMatchObject({ code: 'CANCELLED' })
  // Polled, since the rejection may arrive before the folder is removed.
  await expect.poll(leftovers).toEqual([])
})

// In the second row the device path cannot be opened, which takes precedence over the "device not
// found" that alone would mean `noKey`. In the third the last known message wins over the earlier
// `FIDO_ERR_PIN_REQUIRED`. The fourth names no known reason, so the error has no details.
test.each([
  ['debug1: sk_probe: 0 device(s) detected\nKey enrollment failed: device not found\n', 'noKey'],
  ['debug1: sk_open: fido_dev_open /dev/hidraw-closed failed: FIDO_ERR_INTERNAL\ndevice not found\n', 'permission'],
  [
    'debug1: a: FIDO_ERR_PIN_REQUIRED\ndebug1: b: FIDO_ERR_PIN_AUTH_BLOCKED\nKey enrollment failed: x\n',
    'pinAuthBlocked',
  ],
  ['Key enrollment failed: invalid format', undefined],
])('%j means %s', (log, securityKey) => {
  expect(securityKeyError(log).details?.['securityKey']).toBe(securityKey)
})
