/*
 * Tests how people join, share, leave and take over a team whose rules are fixed in statements
 * signed by the owner. Most steps come in two halves: amend signs the new state, then an API call
 * makes the server act on it, and several tests check that the call is refused while the signature
 * is missing. Each vault object carries its keys, which rotate extends, so later reads and
 * comparisons use the new ones too.
 */
import { expect, test } from 'vitest'
import { createVaultKey } from '#crypto/keys'
import { createSodiumProvider } from '#crypto/sodium'
import { type Person, signUp, startAccountServer, type TestServer } from '../../test/servers/account-server.ts'
import {
  amend,
  commitmentOf,
  createSignedTeam,
  fingerprintOf,
  join,
  keysFor,
  sealedFor,
  share,
  type TeamVault,
  codeOf,
  read,
  save,
  stepUp,
} from '../../test/servers/signed-team.ts'

const crypto = await createSodiumProvider()

/**
 * Signs everybody up at the same time and returns them under their names. The const type parameter
 * keeps the names as literals, so a misspelled one fails to compile.
 */
async function people<const Name extends string>(server: TestServer, ...names: Name[]) {
  const made = await Promise.all(names.map((name) => signUp(server, name)))
  return Object.fromEntries(names.map((name, index) => [name, made[index]!])) as Record<Name, Person>
}

/** Rotates a vault's key like the owner's device: first the statement, then the key for everybody who keeps access. */
async function rotate(owner: Person, teamId: string, vault: TeamVault, keepers: Person[]) {
  // Changes the vault object of the calling test. Versions count from 1, so the length of the list
  // is the version of the newest key: with one key before, the new one is version 2.
  vault.keys.push(createVaultKey(crypto))
  const newKeyVersion = vault.keys.length
  await amend(owner, teamId, ({ vaults }) => {
    const row = vaults.find(({ vaultId }) => vaultId === vault.id)!
    row.keyVersion = newKeyVersion
    row.keyCommits.push(commitmentOf(vault, newKeyVersion))
  })
  const send = async (to: Person[]) => {
    // Only the last sealed key is sent for each person, the new one. Whoever lacks older keys does
    // not get them by a rotation.
    const keys = await Promise.all(
      to.map(async (person) => ({ ...(await sealedFor(owner, vault, person)).at(-1)!, userId: person.userId })),
    )
    return owner.api['vaults.rotate']({ params: { id: vault.id }, body: { newKeyVersion, keys } })
  }
  // The first keeper is left out, and the server refuses a rotation that would leave somebody with
  // access but without the new key.
  expect(await codeOf(send(keepers.slice(1)))).toBe('CONFLICT')
  return send(keepers)
}

/**
 * Signs the removal and nothing more: the person leaves the members, is listed as removed and
 * loses every vault. The server's own member entry stays until teams.members.remove is called.
 */
const signOut = (owner: Person, teamId: string, person: Person) =>
  amend(owner, teamId, (statement) => {
    statement.members = statement.members.filter(({ userId }) => userId !== person.userId)
    statement.removed.push({ userId: person.userId, fp: fingerprintOf(person) })
    for (const row of statement.vaults) row.access = row.access.filter(({ userId }) => userId !== person.userId)
  })

test('a member joins, reads a shared vault, and reads nothing new once removed', async () => {
  const server = await startAccountServer()
  const { ada, ben, eve } = await people(server, 'ada', 'ben', 'eve')
  const { teamId, vault } = await createSignedTeam(ada)

  const invite = () => ada.api['teams.invites.create']({ params: { id: teamId }, body: { email: 'BEN@example.com' } })
  // Both invitations go to ben, whose address is written in capitals to show that case does not
  // matter. Accepting the first one uses up the second as well.
  const [{ token }, unused] = [await invite(), await invite()]
  const accept = ({ api }: Person) => codeOf(api['invites.accept']({ params: { token } }))
  // In order: eve has another address, ben accepts, and the same token does not work twice.
  expect([await accept(eve), await accept(ben), await accept(ben)]).toEqual(['NOT_FOUND', 'ok', 'NOT_FOUND'])
  expect(await codeOf(ben.api['invites.accept']({ params: unused }))).toBe('NOT_FOUND')
  expect(await codeOf(eve.api['teams.get']({ params: { id: teamId } }))).toBe('FORBIDDEN')
  // Accepting made ben a member on the server only. The owner still has to sign him in, with the
  // fingerprint of his keys.
  await amend(ada, teamId, ({ members }) =>
    members.push({ userId: ben.userId, fp: fingerprintOf(ben), role: 'member', confirmedBy: ada.userId }),
  )

  await save(ada, vault, 'b2xk')
  // Membership alone opens no vault.
  expect(await read(ben, vault)).toEqual([])
  const unsigned = { permission: 'edit' as const, keys: await sealedFor(ada, vault, ben) }
  const grant = () => ada.api['vaults.members.grant']({ params: { id: vault.id, userId: ben.userId }, body: unsigned })
  // The keys are sealed properly, but no statement gives ben access yet, so the server does not
  // take the owner's word for it.
  expect(await codeOf(grant())).toBe('TEAM_POLICY_SIGNED')
  await share(ada, teamId, vault, { person: ben, permission: 'view' })
  expect(await keysFor(ben, vault.id, ada)).toEqual(vault.keys)
  expect(await read(ben, vault)).toEqual(['b2xk'])
  expect(await codeOf(save(ben, vault, 'bmV3'))).toBe('FORBIDDEN')

  await join(ada, teamId, eve)
  await share(ada, teamId, vault, { person: eve, permission: 'edit' })
  const remove = ({ userId }: Person, mode: 'convert' | 'delete') =>
    ada.api['teams.members.remove']({ params: { id: teamId, userId }, body: { mode } })
  expect(await codeOf(remove(ben, 'convert'))).toBe('TEAM_POLICY_SIGNED')
  await signOut(ada, teamId, ben)
  // The signed statement is enough to shut ben out, even before the server removes him.
  expect(await read(ben, vault)).toEqual([])
  await remove(ben, 'convert')
  const listed = async () => (await ada.api['vaults.list']()).find(({ id }) => id === vault.id)
  // Removal only marks the vault. The key is still version 1, because the server cannot make a new
  // one and waits for the owner's device.
  expect(await listed()).toMatchObject({ rotationRequired: true, keyVersion: 1, loggingEnabled: true })

  expect(await rotate(ada, teamId, vault, [ada, eve])).toMatchObject({ rotationRequired: false, keyVersion: 2 })
  await save(eve, vault, 'bmV3')
  // Eve holds both versions and can therefore read the item saved before the rotation as well as
  // the one after it.
  expect(await keysFor(eve, vault.id, ada)).toEqual(vault.keys)
  expect(await read(eve, vault)).toEqual(['b2xk', 'bmV3'])
  expect([await read(ben, vault), await keysFor(ben, vault.id, ada)]).toEqual([[], []])
})

test.each([
  ['is removed', false],
  ['may no longer invite', true],
])('the invitations of a member end when that member %s', async (_, isDemoted) => {
  const server = await startAccountServer()
  const { ada, ben, eve } = await people(server, 'ada', 'ben', 'eve')
  const { teamId } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  const invite = ({ api }: Person) =>
    api['teams.invites.create']({ params: { id: teamId }, body: { email: eve.email } })
  const [bens, adas] = [await invite(ben), await invite(ada)]
  const accept = ({ token }: { token: string }) => codeOf(eve.api['invites.accept']({ params: { token } }))
  // A demotion needs the statement alone, while a removal also needs the call to the server.
  // Either way, ben's invitation must end and ada's must stay.
  if (isDemoted)
    await amend(ada, teamId, ({ members }) => {
      members.find(({ userId }) => userId === ben.userId)!.role = 'member'
    })
  else {
    await signOut(ada, teamId, ben)
    await ada.api['teams.members.remove']({ params: { id: teamId, userId: ben.userId }, body: { mode: 'convert' } })
  }
  // Ben's invitation has to be tried first. Accepting ada's would use up others to the same
  // address, and the refusal would prove nothing.
  expect([await accept(bens), await accept(adas)]).toEqual(['NOT_FOUND', 'ok'])
})

test('an owner deletes only accounts that were made with an invitation to the team', async () => {
  const server = await startAccountServer()
  const { ada, ben } = await people(server, 'ada', 'ben')
  const { teamId } = await createSignedTeam(ada)
  const invite = { params: { id: teamId }, body: { email: 'eve@example.com' } }
  const { token } = await ada.api['teams.invites.create'](invite)
  // Eve signs up after the invitation was sent, which makes her account one the owner may delete.
  // Ben had his before he was invited.
  const eve = await signUp(server, 'eve')
  await eve.api['invites.accept']({ params: { token } })
  await join(ada, teamId, ben)
  await signOut(ada, teamId, ben)
  const { members } = await ada.api['teams.get']({ params: { id: teamId } })
  // Ben is still listed, since he was signed out but not yet removed on the server.
  expect(members.map(({ name, isDeletable }) => [name, isDeletable])).toEqual([
    ['ada', false],
    ['eve', true],
    ['ben', false],
  ])
  const remove = ({ userId }: Person) =>
    codeOf(ada.api['teams.members.remove']({ params: { id: teamId, userId }, body: { mode: 'delete' } }))
  // Deleting an account needs a fresh confirmation by the owner, even where it is allowed.
  expect(await remove(eve)).toBe('STEP_UP_REQUIRED')
  await stepUp(ada)
  expect([await remove(ben), await remove(eve)]).toEqual(['FORBIDDEN', 'ok'])
  expect(await codeOf(ben.api['account.get']())).toBe('ok')
  expect(await codeOf(eve.api['account.get']())).toBe('ACCOUNT_DELETED')
})

test('a team is transferred, and its old owner can still edit', async () => {
  const server = await startAccountServer()
  const { ada, ben } = await people(server, 'ada', 'ben')
  const { teamId, vault } = await createSignedTeam(ada)
  const at = { params: { id: teamId } }
  await join(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const offer = () => ada.api['teams.transfer']({ ...at, body: { toUserId: ben.userId } })
  expect(await codeOf(offer())).toBe('TEAM_POLICY_SIGNED')
  await amend(ada, teamId, (statement) => {
    statement.transferTo = { userId: ben.userId, fp: fingerprintOf(ben) }
  })
  await ben.api['teams.transfer.decline'](at)
  // Declining withdraws the offer on the server, although the statement still names ben. That is
  // why ada can offer again without signing anew.
  expect(await codeOf(ben.api['teams.transfer.accept'](at))).toBe('FORBIDDEN')
  await offer()
  expect(await ben.api['teams.transfer.accept'](at)).toMatchObject({ ownerId: ben.userId, pendingOwnerId: null })

  // The latest statement still names the old owner, who may no longer sign as one.
  expect(await codeOf(amend(ada, teamId, (statement) => (statement.transferTo = null)))).toBe('FORBIDDEN')
  // Ada can still write between the transfer and ben's first statement, now as an editor.
  await save(ada, vault, 'b2xk')
  await amend(ben, teamId, (statement) => {
    const { members, vaults } = statement
    Object.assign(statement, { ownerId: ben.userId, transferTo: null })
    for (const row of members) row.role = row.userId === ben.userId ? 'owner' : 'member'
    // The vault has had one key so far, so what ada signed as owner is vouched for up to version
    // 1.
    const upTo = [{ vaultId: vault.id, keyVersion: 1 }]
    statement.formerOwners = [{ userId: ada.userId, fp: fingerprintOf(ada), upTo }]
    // An owner needs no access row. Ada needs one from now on, and ben gets none.
    for (const row of vaults) row.access = [{ userId: ada.userId, permission: 'edit' }]
  })
  await save(ada, vault, 'bmV3')
  expect(await read(ben, vault)).toEqual(['b2xk', 'bmV3'])
  const [listed] = (await ben.api['vaults.list']()).filter(({ teamId: id }) => id === teamId)
  // The old owner keeps access, so the transfer does not call for a new key.
  expect(listed).toMatchObject({ permission: 'owner', rotationRequired: false })

  // This time the old owner leaves the team.
  await amend(ben, teamId, (statement) => {
    statement.transferTo = { userId: ada.userId, fp: fingerprintOf(ada), leave: true }
  })
  // Ben is gone as soon as ada accepts, because the signed transfer says that he leaves.
  expect(await ada.api['teams.transfer.accept'](at)).toMatchObject({ members: [{ userId: ada.userId, role: 'owner' }] })
  expect([await read(ben, vault), await ben.api['teams.list']()]).toEqual([[], []])
  expect(await read(ada, vault)).toEqual(['b2xk', 'bmV3'])
})

test('the owner hears of members who were only given the newest key of a vault, and seals the others for them', async () => {
  const server = await startAccountServer()
  const { ada, ben } = await people(server, 'ada', 'ben')
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  // Signs ben's access without sending him any key, unlike the share helper. The rotation that
  // follows then gives him version 2 but not version 1.
  await amend(ada, teamId, ({ vaults }) => void vaults[0]!.access.push({ userId: ben.userId, permission: 'edit' }))
  await rotate(ada, teamId, vault, [ada, ben])
  const waiting = async () => (await ada.api['vaults.list']()).find(({ id }) => id === vault.id)?.awaitingKeys
  expect(await waiting()).toEqual([ben.userId])
  await ada.api['vaults.members.grant']({
    params: { id: vault.id, userId: ben.userId },
    body: { permission: 'edit', keys: await sealedFor(ada, vault, ben) },
  })
  // The field is missing, not an empty list, once nobody waits for keys.
  expect(await waiting()).toBeUndefined()
})
