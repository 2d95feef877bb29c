/*
 * Puts the account service on top of a fake port, or on none, and checks what the service adds to
 * plain forwarding: refusal without an account, sign-in callbacks and the password length check.
 * The last test uses a real profile store instead, and follows how the choice of personal vault
 * changes as vaults are deleted and added.
 */
import { expect, test, vi } from 'vitest'
import { KDF_FLOOR } from '#crypto/kdf'
import { fakeAccount, VAULT_ON_SERVER } from '../../../test/profile/account.ts'
import { openProfile } from '../../../test/profile/profile.ts'
import { createAccountService } from './account.ts'
import { getPersonalVault, listVaults, PRIMARY_LOCAL_META } from '../vaults/personal-vault.ts'

const credentials = { serverUrl: 'https://sync.example.com', email: 'a@example.com', password: 'long enough' }

/**
 * The port is handed over as a function, as the service asks for it again on each call. The two
 * spies record what the profile is told.
 */
function serviceOf(port: ReturnType<typeof fakeAccount> | null) {
  const profile = { onSignedIn: vi.fn(), onSignedOut: vi.fn() }
  return { ...profile, account: createAccountService({ port: () => port, ...profile }) }
}

test('without account sync a profile is local, and operations that need an account are refused', async () => {
  const { account, onSignedOut } = serviceOf(null)
  expect([account.available, account.kdfFloor(), await account.status()]).toEqual([
    false,
    KDF_FLOOR,
    { mode: 'local', locked: false },
  ])
  // The missing port throws inside async functions, so each call rejects instead of throwing at
  // once. For logout this happens before the callback.
  const refused = [account['teams.list'], account.devicePolicies, () => account.login(credentials), account.logout]
  for (const call of refused) await expect(call()).rejects.toMatchObject({ code: 'LOCAL_ONLY' })
  expect(onSignedOut).not.toHaveBeenCalled()
})

test('calls reach the account, and a sign-in is reported once the account is set up', async () => {
  const status = { mode: 'local', locked: false } as const
  const port = fakeAccount({ login: vi.fn(async () => status), 'vaults.update': vi.fn(async () => VAULT_ON_SERVER) })
  const { account, onSignedIn } = serviceOf(port)
  expect(await account['vaults.update']({ id: 'v' }, { loggingEnabled: true })).toBe(VAULT_ON_SERVER)
  expect(port['vaults.update']).toHaveBeenCalledWith({ id: 'v' }, { loggingEnabled: true })

  expect(await account.login(credentials)).toBe(status)
  // A status whose mode is still local is returned unchanged, but does not count as a sign-in.
  expect(onSignedIn).not.toHaveBeenCalled()
  port.login = async () => ({ mode: 'account', locked: false })
  await account.login(credentials)
  // Unlocking returns no status, so it is reported whenever it succeeds. With the login above that
  // makes two.
  port.unlock = async () => {}
  await account.unlock('long enough')
  expect(onSignedIn).toHaveBeenCalledTimes(2)
})

test('a new password that is too short is not sent', async () => {
  const { account } = serviceOf(fakeAccount())
  const short = { code: 'PASSWORD_TOO_SHORT', details: { minLength: 8 } }
  // Seven characters, one below the minimum of eight.
  await expect(account.signup({ ...credentials, name: 'A', password: '1234567' })).rejects.toMatchObject(short)
  await expect(account.changePassword('long enough', '1234567')).rejects.toMatchObject(short)
})

test("the personal vault is the account's, or the primary local one without an account", async () => {
  const { store, context, personal, addVault } = await openProfile()
  expect(await getPersonalVault(context)).toEqual(personal)
  await store.deleteVault(personal.id)
  await expect(getPersonalVault(context)).rejects.toMatchObject({ code: 'VAULT_NOT_FOUND' })
  const local = { kind: 'local', teamId: null } as const
  const [first, second] = [await addVault(local), await addVault(local)]
  expect(await getPersonalVault(context)).toEqual(first)
  // Without this entry the first local vault was chosen; now the second is, and it also moves to
  // the front of the list.
  await store.meta.set(PRIMARY_LOCAL_META, second.id)
  expect(await getPersonalVault(context)).toEqual(second)
  expect((await listVaults(context)).filter(({ kind }) => kind === 'local')).toEqual([second, first])
})
