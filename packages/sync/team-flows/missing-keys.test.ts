/*
 * Plays an owner and a member against a test account server: a vault is shared, the owner's
 * account is reset, and the owner's device seals the keys again. A new device of the member must
 * then obtain the same vault key, with no further sharing in the audit log.
 */
import { expect, test } from 'vitest'
import { toB64U } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import { createUserKeys } from '#crypto/keys'
import { crypto } from '../../../test/profile/profile.ts'
import { signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { newVault } from '../../../test/servers/signed-team.ts'
import { accept, deviceOf } from '../../../test/servers/synced-device.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { ensureSigned } from '../team-trust/signing.ts'
import { sealMissingKeys } from './missing-keys.ts'
import { shareVault } from './sharing.ts'

test("after a reset of the owner's account, new devices of members open what was shared before", async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { vault, body } = await newVault(ada, 'Servers')
  const { id: teamId } = await ada.api['teams.create']({ body: { name: 'Ops', vault: body } })
  const { token } = await ada.api['teams.invites.create']({ params: { id: teamId }, body: { email: ben.email } })
  await ben.api['invites.accept']({ params: { token } })
  const owner = await trustOf(server.url, ada)
  // The check for lost keys skips versions that are not in the session's ring, so version 1 has to
  // be there.
  await owner.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  await owner.read()
  await ensureSigned(owner.get(), teamId)
  await shareVault(owner.get(), vault.id, { userId: ben.userId, permission: 'edit', expiresAt: null })
  const shared = async () => {
    const { events } = await ada.api['teams.audit.get']({ params: { id: teamId }, query: {} })
    return events.filter(({ type }) => type === 'vault.shared')
  }
  expect(await shared()).toHaveLength(1)

  const userKeys = createUserKeys(crypto)
  const { kdf } = await ada.api['auth.prelogin']({ body: { email: ada.email } })
  // Random text is enough for the personal vault, because sealMissingKeys skips vaults without a
  // team before it looks at their keys.
  const text = () => toB64U(crypto.randomBytes(32))
  await ada.api['account.reset']({
    body: {
      confirm: 'DELETE',
      currentAuthKey: ada.authKey,
      authKey: ada.authKey,
      userId: ada.userId,
      kdf,
      boxPk: toB64U(userKeys.boxPk),
      signPk: toB64U(userKeys.signPk),
      wrappedUserKeys: text(),
      personalVault: { id: newId(), encName: text(), wrappedKey: text() },
    },
  })
  // The session needs the same keys that the reset registered. What was sealed for the old box key
  // does not open with them.
  owner.session.userKeys = userKeys
  expect(await owner.read()).toEqual([])
  // A failure for one member may only be logged here, so the member's device below has to prove
  // that sealing worked.
  await sealMissingKeys(owner.get(), await ada.api['vaults.list']())

  const { engine, session } = await deviceOf(server.url, await signInAgain(server, ben))
  await accept(engine, teamId)
  expect(await engine.syncNow()).toMatchObject({ errors: [] })
  expect((await session.ring(vault.id)).get(1)).toEqual(vault.keys[0])
  // Nobody got any access by that.
  expect(await shared()).toHaveLength(1)
})
