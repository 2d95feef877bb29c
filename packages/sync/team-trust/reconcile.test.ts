/*
 * Runs devices against a real account server to check which changes a device signs into a team's
 * statement by itself. A test arranges server data and the device's own records, calls `read()` to
 * let the device catch up and sign, then inspects the resulting head, record and findings. Order
 * matters: a vault key and the creation note must be on the device before the read that should
 * sign the vault. Some tests go through a proxy that can alter the server's answers.
 */
import { expect, test } from 'vitest'
import { HOUR_MS } from '#core-model/expiry'
import { signUp, startAccountServer, withNewKeys } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { amend, createSignedTeam, fingerprintOf, join, newVault, stepUp } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { acceptTeam } from './decisions.ts'
import { draftDeleteVault, draftVault } from './drafts.ts'
import { noteVaultCreated } from './notes.ts'
import { signVaultIn } from './reconcile.ts'

/**
 * Ada owns the team and Ben joins as admin, so the statement starts with two members and one
 * vault.
 */
async function ownedTeam() {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  return { server, proxy, ada, ben, teamId, vault }
}

test("the owner's device signs vaults that it created itself, and others only if the person agrees", async () => {
  const { server, ada, ben, teamId, vault } = await ownedTeam()
  const device = await trustOf(server.url, ada)
  const create = async (name: string, maker = ada) => {
    const others = maker === ada ? [] : [ada]
    const made = await newVault(maker, name, others)
    await maker.api['vaults.create']({ body: { ...made.body, teamId } })
    return made.vault
  }
  const [own, other, bens] = [await create('Databases'), await create('Routers'), await create('Printers', ben)]
  // `createdHere` skips a vault whose key ring is empty, so the note alone would not get this one
  // signed.
  await device.session.putVaultKey(own.id, 1, own.keys[0]!)
  await noteVaultCreated(device.get(), teamId, own.id)
  expect(await device.read()).toEqual([])
  const state = device.get()
  // Looks up the head on each call, because signing replaces the statement.
  const listed = () => new Map(state.heads.get(teamId)!.statement.vaults.map((row) => [row.vaultId, row.logging]))
  expect(listed()).toEqual(new Map([vault.id, own.id].map((id) => [id, true])))
  expect(state.record(teamId).createdVaults).toEqual([])
  // Ben's vault is left out: `unsignedVaults` reports only vaults with a key that the owner's
  // account sealed to itself.
  expect(state.vaults.findings.unsigned.get(teamId)).toEqual([{ vaultId: other.id, name: 'Routers' }])

  await signVaultIn(state, teamId, other.id)
  // `signVaultIn` drafts with `false`, whereas `reconcile` passes `true` for vaults created on the
  // owner's device.
  expect(listed().get(other.id)).toBe(false)
  await expect(signVaultIn(state, teamId, bens.id)).rejects.toMatchObject({ code: 'FORBIDDEN' })

  // If creating a vault was interrupted, only the admin who created it can finish that.
  const maker = await trustOf(server.url, ben)
  await maker.read()
  await acceptTeam(maker.get(), teamId)
  await maker.session.putVaultKey(bens.id, 1, bens.keys[0]!)
  await noteVaultCreated(maker.get(), teamId, bens.id)
  expect(await maker.read()).toEqual([])
  await device.read()
  // Ben's device signs through `signCreatedVaults`, which also drafts with `false`.
  expect(listed().get(bens.id)).toBe(false)
  expect(maker.get().record(teamId).createdVaults).toEqual([])
})

test('a vault that others deleted before this device was refreshed stays deleted, and blocks nothing', async () => {
  const { proxy, ada, teamId } = await ownedTeam()
  const device = await trustOf(proxy.url, ada)
  const { vault, body } = await newVault(ada, 'Databases')
  await device.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  await noteVaultCreated(device.get(), teamId, vault.id)
  await ada.api['vaults.create']({ body: { ...body, teamId } })
  const ring = new Map([[1, vault.keys[0]!]])
  await stepUp(ada)
  // Signed and deleted outside the device, whose record still names the vault as created there.
  await amend(ada, teamId, (draft) => draftVault(draft, vault.id, ring, true))
  await amend(ada, teamId, (draft) => draftDeleteVault(draft, vault.id))
  // As if a vault was restored but the statement never arrived.
  await ada.api['vaults.restore']({ params: { id: vault.id }, body: {} })
  // `signedVaults` counts deleted vaults too, so the restored one is not signed again, and
  // `forgetSigned` drops it from the record.
  expect(await device.read()).toEqual([])
  expect(device.get().record(teamId).createdVaults).toEqual([])
})

test('a member or vault that the server no longer lists stays signed, and the time is recorded', async () => {
  const { proxy, ada, ben, teamId, vault } = await ownedTeam()
  let ahead = 0
  const device = await trustOf(proxy.url, ada, () => ahead)
  proxy.on('teams.list', async (_, forward) => {
    const answer = await forward()
    for (const team of answer.body) team.members = team.members.filter(({ userId }) => userId !== ben.userId)
    return answer
  })
  const restore = proxy.on('vaults.list', async () => ({ status: 200, body: [] }))
  const since = Date.now()
  // The loop assigns the outer `ahead`, which is the device's clock. The second read is an hour
  // later, yet `noteMissing` keeps the first time, so both entries stay at `since`.
  for (ahead of [since, since + HOUR_MS]) await device.read()
  const state = device.get()
  expect(state.record(teamId)).toMatchObject({
    vaultsMissing: { [vault.id]: since },
    membersMissing: { [ben.userId]: since },
  })
  expect(state.heads.get(teamId)!.statement).toMatchObject({ members: { length: 2 }, vaults: { length: 1 } })
  restore()
  await device.read()
  // The map is rebuilt from what is absent now, so a vault that is listed again loses its entry.
  expect(state.record(teamId).vaultsMissing).toEqual({})
})

test("after a reset of the owner's account, its new key is signed into the team", async () => {
  const { server, ada, teamId } = await ownedTeam()
  const device = await trustOf(server.url, ada)
  await device.read()
  const anew = withNewKeys(server, ada)
  device.session.userKeys = anew.userKeys
  // No vault is pending and no offer is withdrawn; the differing fingerprint alone makes
  // `reconcile` sign.
  expect(await device.read()).toEqual([])
  expect(device.get().heads.get(teamId)!.statement.members).toContainEqual(
    expect.objectContaining({ userId: ada.userId, fp: fingerprintOf(anew) }),
  )
})
