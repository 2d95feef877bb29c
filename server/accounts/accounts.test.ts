/*
 * Runs the life of an account against a test server: second factor, password change, reset,
 * recovery, devices, deletion and profile. Each test starts its own server and signs up its own
 * people, so no state passes between tests. Most steps call the API as a client would and compare
 * the error code, then check what other sessions of the same account still can do. Time passes
 * only where a test advances the server's clock, and within a test the order of calls matters,
 * because one-time codes and failure counts carry over.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Secret } from 'otpauth'
import { expect, test, vi } from 'vitest'
import { toB64U } from '#core-model/bytes'
import { DAY_MS, MINUTE_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { createApiClient } from '#sync/client/api-client'
import {
  connectLive,
  type Person,
  signInAgain,
  signUp,
  startAccountServer,
  type TestServer,
} from '../../test/servers/account-server.ts'
import { turnOnTwoFactor } from '../../test/servers/two-factor.ts'
import { LIMITS } from '../config.ts'

/**
 * 32 random bytes serve as keys and as sealed data, since the server compares or stores them
 * without opening them.
 */
const random = () => toB64U(crypto.getRandomValues(new Uint8Array(32)))
const refusedWith = (code: string, details: object = {}) => expect.objectContaining({ code, ...details })
/**
 * Has no token, so its requests come without a session.
 */
const anyone = ({ url }: TestServer) => createApiClient({ baseUrl: url })

/** A request for a new password, with the account's keys sealed again. */
async function newPassword({ api, vault }: Person) {
  const [{ kdf }, [personal]] = await Promise.all([
    api['auth.prelogin']({ body: { email: 'any@example.com' } }),
    api['vaults.list'](),
  ])
  // Every version of the personal vault's key is wrapped again. A list that leaves one out is
  // refused with CONFLICT, as the password test shows.
  return {
    newAuthKey: random(),
    newKdf: kdf,
    newWrappedUserKeys: random(),
    personalVaultKeys: personal!.keys.map(({ keyVersion }) => ({ vaultId: vault.id, keyVersion, wrapped: random() })),
  }
}

// Follows one account through refused and accepted proofs. The failures add up across the steps,
// so adding or removing one changes the count that the rate limit below relies on.
test('a second factor is required, and each proof works once', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  // Turning it on a second time replaces the recovery codes, so those of the first time are
  // expected to fail below.
  const { nextCode, enable, recoveryCodes: lost } = await turnOnTwoFactor(server, ada)
  const { recoveryCodes } = await enable()
  const signIn = (proof: object) =>
    anyone(server)
      ['auth.login']({ body: { email: ada.email, authKey: ada.authKey, device: ada.device, ...proof } })
      .then(
        () => 'in',
        ({ code }) => code,
      )

  expect(await signIn({})).toBe('TOTP_REQUIRED')
  // An empty code counts as no code, not as a wrong one.
  expect(await signIn({ totp: '' })).toBe('TOTP_REQUIRED')
  // The code is first sent with a wrong password. That attempt must not use it up, because the
  // next line signs in with the same code.
  const code = nextCode()
  expect(await signIn({ totp: code, authKey: random() })).toBe('INVALID_CREDENTIALS')
  expect(await signIn({ totp: code })).toBe('in')
  expect(await signIn({ totp: code })).toBe('TOTP_INVALID')
  const [first, second, third] = recoveryCodes
  expect(await signIn({ recoveryCode: first })).toBe('in')
  expect(await signIn({ recoveryCode: first })).toBe('TOTP_INVALID')
  expect(await signIn({ recoveryCode: lost[0] })).toBe('TOTP_INVALID')
  // The dialog has one field for both kinds of code.
  expect(await signIn({ totp: second!.toUpperCase().replaceAll('-', ' ') })).toBe('in')
  expect(await signIn({ passkeyTicket: 'forged' })).toBe('PASSKEY_INVALID')

  // The repeated code, the repeated recovery code and the replaced one are three failures already.
  // With a limit of 10, for example, the loop would add seven more.
  for (let tries = 3; tries < LIMITS.failedSecondFactor.max; tries++) await signIn({ totp: '000000' })
  // The third recovery code is valid and unused, so only the limit can refuse it.
  expect(await signIn({ recoveryCode: third })).toBe('RATE_LIMITED')
  server.advance(LIMITS.failedSecondFactor.withinMs)
  const again = await anyone(server)['auth.login']({
    body: { email: ada.email, authKey: ada.authKey, device: ada.device, totp: nextCode() },
  })
  const api = createApiClient({ baseUrl: server.url, getToken: () => again.token })
  // Setup is refused while the second factor is on; it has to be turned off first, which takes a
  // code.
  await expect(api['account.twoFactor.setup']({ body: {} })).rejects.toEqual(refusedWith('CONFLICT'))
  await api['account.twoFactor.disable']({ body: { code: nextCode() } })
  expect(await signIn({})).toBe('in')
})

// The old password proves each change, and the refused attempts come first to show that they leave
// the account as it was.
test('a new password ends the other sessions and keeps every key', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const other = await signInAgain(server, ada)
  // The kit exists before the change, so that its absence afterwards shows that the change removed
  // it.
  await ada.api['account.recovery.put']({
    body: { authKey: ada.authKey, recoveryAuthKey: random(), wrappedKek: 'kek' },
  })
  const live = await connectLive(server, other)

  const fresh = await newPassword(ada)
  // The later spread wins, so each call can replace one field of an otherwise valid request.
  const change = (body: object) => ada.api['account.password']({ body: { ...fresh, authKey: ada.authKey, ...body } })
  await expect(change({ authKey: random() })).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))
  await expect(change({ personalVaultKeys: [] })).rejects.toEqual(refusedWith('CONFLICT'))
  const { token } = await change({})
  // Waits for the server to close the socket; if it stayed open, the test would time out.
  await live.closed
  await expect(other.api['vaults.list']()).rejects.toEqual(refusedWith('PASSWORD_CHANGED'))
  // The response may have been lost: then this device only has the old token.
  await expect(ada.api['vaults.list']()).rejects.toEqual(refusedWith('PASSWORD_CHANGED'))

  const api = createApiClient({ baseUrl: server.url, getToken: () => token })
  // The vault's key is now the newly wrapped one, and the new token can read it.
  expect(await api['vaults.list']()).toMatchObject([{ keys: [{ wrapped: fresh.personalVaultKeys[0]!.wrapped }] }])
  expect(await api['account.recovery.get']()).toEqual({ enabled: false, createdAt: null })
  await expect(signInAgain(server, ada)).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))
  await signInAgain(server, { ...ada, authKey: fresh.newAuthKey })
})

// Unlike after a password change, the session that asks for the reset goes on with its old token,
// while the other one ends.
test('a reset deletes everything that the old keys sealed', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const other = await signInAgain(server, ada)
  const { kdf } = await ada.api['auth.prelogin']({ body: { email: ada.email } })
  const keys = { authKey: random(), kdf, boxPk: random(), signPk: random(), wrappedUserKeys: random() }
  const reset = (personalVault: { id: string; encName: string; wrappedKey: string }) =>
    ada.api['account.reset']({
      body: { confirm: 'DELETE', currentAuthKey: ada.authKey, userId: ada.userId, ...keys, personalVault },
    })
  const vault = { id: newId(), encName: random(), wrappedKey: random() }
  // The new personal vault cannot take the id of the old one. The refusal also leaves the account
  // intact, so the next call can use the same current key.
  await expect(reset({ ...vault, id: ada.vault.id })).rejects.toEqual(refusedWith('CONFLICT'))
  await reset(vault)
  // An array must match in length too, so this also proves that the old vault is gone.
  expect(await ada.api['vaults.list']()).toMatchObject([{ id: vault.id, keys: [{ wrapped: vault.wrappedKey }] }])
  expect(await ada.api['users.keys.get']({ params: { id: ada.userId } })).toMatchObject({ boxPk: keys.boxPk })
  await expect(other.api['vaults.list']()).rejects.toEqual(refusedWith('PASSWORD_CHANGED'))
})

// Recovery takes two requests that carry the same proof: the first returns the wrapped keys, the
// second sets the new password and signs in.
test('a recovery kit can set a new password more than once', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const recoveryAuthKey = random()
  await ada.api['account.recovery.put']({ body: { authKey: ada.authKey, recoveryAuthKey, wrappedKek: 'first' } })
  const { nextCode } = await turnOnTwoFactor(server, ada)
  const api = anyone(server)
  const proof = { email: ada.email, recoveryAuthKey }
  await expect(api['auth.recover.start']({ body: { ...proof, recoveryAuthKey: random() } })).rejects.toEqual(
    refusedWith('INVALID_CREDENTIALS'),
  )
  await expect(api['auth.recover.start']({ body: proof })).rejects.toEqual(refusedWith('TOTP_REQUIRED'))
  // Start and complete both send this code, so starting must not use it up.
  const totp = nextCode()
  // Reads the vault through the old session, so it has to run before the recovery ends that
  // session.
  const fresh = await newPassword(ada)
  expect(await api['auth.recover.start']({ body: { ...proof, totp } })).toMatchObject({
    userId: ada.userId,
    wrappedKek: 'first',
    personalVaultKeys: [{ vaultId: ada.vault.id, keyVersion: 1 }],
  })
  // Replaces the wrapped key of the kit but keeps its recovery key, which is why the same proof
  // still works at the end.
  const { token } = await api['auth.recover.complete']({
    body: { ...proof, totp, ...fresh, wrappedKek: 'second', device: { ...ada.device, id: newId() } },
  })
  const recovered = createApiClient({ baseUrl: server.url, getToken: () => token })
  expect(await recovered['auth.session.get']()).toMatchObject({ factor: 'recovery' })
  await expect(ada.api['vaults.list']()).rejects.toEqual(refusedWith('PASSWORD_CHANGED'))
  expect(await api['auth.recover.start']({ body: { ...proof, totp: nextCode() } })).toMatchObject({
    wrappedKek: 'second',
  })
})

// Two devices of one account publish keys, then one removes the other. The public list, the open
// socket, the old session and a new sign-in must all reflect it.
test('a removed device is told, and can never sign in again', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const lost = await signInAgain(server, ada)
  const key = 'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIKl0'
  const publish = ({ api, authKey }: Person, ...publicKeys: string[]) =>
    api['devices.currentSshKeys.put']({ body: { publicKeys, authKey } })
  await ada.api['account.patch']({ body: { handle: 'ada-l', authKey: ada.authKey } })
  // The first line puts an option before the key. The second starts as a valid key but hides a
  // line break, after which an option would begin a line of its own.
  for (const bad of [`command="sh" ${key}`, `${key} me\ncommand="sh" ${key}`])
    await expect(publish(ada, bad)).rejects.toEqual(refusedWith('VALIDATION'))
  await expect(publish({ ...ada, authKey: random() }, key)).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))
  await publish(ada, `${key} ada`)
  await publish(lost, `${key} lost`)
  // The handle was set as 'ada-l', so this also checks that capitals make no difference.
  const directory = () => fetch(`${server.url}/api/v1/k/Ada-L`).then((answer) => answer.text())
  // Each key ends with a line break, so splitting leaves an empty string at the end, which sorting
  // moves to the front. Sorting also keeps the test independent of the order of devices.
  expect((await directory()).split('\n').toSorted()).toEqual(['', `${key} ada`, `${key} lost`])

  const live = await connectLive(server, lost)
  await ada.api['devices.revoke']({ params: { id: lost.device.id } })
  await live.closed
  expect(live.heard).toContainEqual({ type: 'device-revoked' })
  expect(await directory()).toBe(`${key} ada\n`)
  expect(await ada.api['devices.list']()).toMatchObject([{ id: ada.device.id, current: true }])
  await expect(lost.api['vaults.list']()).rejects.toEqual(refusedWith('DEVICE_REVOKED'))
  // The password is right, so the device's id alone causes the refusal.
  const { email, authKey, device } = lost
  await expect(anyone(server)['auth.login']({ body: { email, authKey, device } })).rejects.toEqual(
    refusedWith('DEVICE_REVOKED'),
  )
  // Signing out deletes the device's row instead of marking it, hence UNAUTHORIZED and not
  // DEVICE_REVOKED.
  await ada.api['auth.logout']({ body: {} })
  await expect(ada.api['vaults.list']()).rejects.toEqual(refusedWith('UNAUTHORIZED'))
})

// Deletes the account twice: once restored just before the time is up, once purged when it is.
test('a deleted account can be restored for 30 days', async () => {
  const server = await startAccountServer()
  const [ada, bob] = [await signUp(server, 'ada'), await signUp(server, 'bob')]
  const remove = (person: Person) => person.api['account.delete']({ body: { authKey: person.authKey } })
  const restore = ({ email, authKey }: Person) => anyone(server)['account.restore']({ body: { email, authKey } })
  await remove(ada)
  await expect(ada.api['vaults.list']()).rejects.toEqual(refusedWith('ACCOUNT_DELETED'))
  await expect(signInAgain(server, ada)).rejects.toEqual(refusedWith('ACCOUNT_DELETED'))
  // A clock that is wrong for a while deletes nothing.
  server.advance(400 * DAY_MS)
  server.sweep()
  server.advance(-400 * DAY_MS)
  // The jump above was undone, so this is one minute short of 30 days after the deletion, and the
  // sweep must leave the account alone.
  server.advance(30 * DAY_MS - MINUTE_MS)
  server.sweepOld()
  await restore(ada)
  // Restoring returns no token, so a new sign-in is needed.
  const again = await signInAgain(server, ada)
  expect(await again.api['vaults.list']()).toHaveLength(1)

  await remove(again)
  // The purge includes accounts deleted exactly 30 days ago, so no extra minute is needed.
  server.advance(30 * DAY_MS)
  server.sweepOld()
  // The purge clears the address, so the account can no longer be found by it and the answer is
  // that of a wrong password.
  await expect(restore(ada)).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))
  // Signed statements of teams still refer to the account.
  expect(await bob.api['users.keys.get']({ params: { id: ada.userId } })).toMatchObject({ userId: ada.userId })
  // The purge keeps the device's row, so the old session still learns the reason.
  await expect(again.api['vaults.list']()).rejects.toEqual(refusedWith('ACCOUNT_DELETED'))
  // Would fail if the purged account still held the address.
  await signUp(server, 'ada')
})

test('an address and a handle belong to one account, and change only with the password', async () => {
  const server = await startAccountServer()
  const [ada, bob] = [await signUp(server, 'ada'), await signUp(server, 'bob')]
  const { authKey } = ada
  const patch = (body: object) => ada.api['account.patch']({ body })
  await bob.api['account.patch']({ body: { handle: 'bob', authKey: bob.authKey } })
  // Sending the address that the account already has is no change, so it needs no password.
  expect(await patch({ name: 'Ada L.', email: ada.email })).toMatchObject({ name: 'Ada L.' })
  await expect(patch({ email: 'new@example.com' })).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))
  // Addresses are compared without regard to capitals.
  await expect(patch({ email: 'BOB@example.com', authKey })).rejects.toEqual(refusedWith('CONFLICT'))
  // The taken handle must undo the whole request: the next answer still has the name 'Ada L.', not
  // 'lost'.
  await expect(patch({ name: 'lost', handle: 'bob', authKey })).rejects.toEqual(refusedWith('CONFLICT'))
  expect(await patch({ email: 'new@example.com', authKey })).toMatchObject({ name: 'Ada L.', email: 'new@example.com' })
})

test('a step-up lasts ten minutes', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { nextCode } = await turnOnTwoFactor(server, ada)
  const { authKey } = ada
  await expect(ada.api['auth.stepUp']({ body: { authKey } })).rejects.toEqual(refusedWith('TOTP_REQUIRED'))
  const { until } = await ada.api['auth.stepUp']({ body: { authKey, totp: nextCode() } })
  expect(await ada.api['auth.session.get']()).toMatchObject({ stepUpUntil: until })
  // The step-up has ended at exactly ten minutes, not just after.
  server.advance(10 * MINUTE_MS)
  expect(await ada.api['auth.session.get']()).toMatchObject({ stepUpUntil: null })
})

// Sends each kind of credential to the server, then searches its data files and everything it
// printed.
test('neither the database nor the log contains a credential', async () => {
  // The spies must be in place before the server starts, or its first lines would be missed.
  const log = (['log', 'info', 'warn', 'error', 'debug'] as const).map((name) => vi.spyOn(console, name))
  const written = vi.spyOn(process.stdout, 'write')
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { secret, nextCode, recoveryCodes } = await turnOnTwoFactor(server, ada)
  // The secret could also be stored as raw bytes. Latin-1 maps each byte to one character, so the
  // files, read the same way, can be searched for it.
  const rawSecret = Buffer.from(Secret.fromBase32(secret).buffer).toString('latin1')
  const secrets = [ada.authKey, ada.token, random(), random(), secret, rawSecret, ...recoveryCodes]
  // Skips the auth key and the token, which leaves the two random values of the list.
  const [recoveryAuthKey, wrong] = secrets.slice(2)
  await ada.api['account.recovery.put']({
    body: { authKey: ada.authKey, recoveryAuthKey: recoveryAuthKey!, wrappedKek: 'kek' },
  })
  const code = nextCode()
  const { email, device } = ada
  // The wrong key goes first, because a successful sign-in would use up the code.
  for (const authKey of [wrong!, ada.authKey])
    await anyone(server)
      ['auth.login']({ body: { email, authKey, device, totp: code } })
      .catch(() => {})

  const files = await Promise.all(
    (await readdir(server.data)).map((name) => readFile(join(server.data, name), 'latin1')),
  )
  const lines = JSON.stringify([...log, written].flatMap(({ mock }) => mock.calls))
  // Proves that the output was captured; without it, an empty log would pass the search.
  expect(lines).toContain('auth.login')
  // Recovery codes are also searched for without their hyphens, in case they are stored in that
  // form.
  for (const secret of [...secrets, ...secrets.map((text) => text.replaceAll('-', ''))])
    for (const text of [...files, lines]) expect(text.includes(secret)).toBe(false)
})
