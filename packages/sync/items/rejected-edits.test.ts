/*
 * Checks what becomes of a member's unsent edits once that member may no longer write to a team's
 * vault. start() builds a team with Ada as owner, shares a vault with Ben and returns Ben's synced
 * device along with a function that edits on it without syncing. The tests then take the access
 * away, mark the vaults as stale and sync, so that the device meets the change while its own edits
 * still wait. They look at Ben's personal vault for copies and at takeRejectedEdits for what he is
 * told. A sync between the edits and the loss of access would send the edits and leave nothing to
 * reject.
 */
import { expect, test } from 'vitest'
import { recordName } from '#core-model/records/record-name'
import { hostIn, identityIn, keyIn, tagIn } from '../../../test/profile/records.ts'
import { type Person, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import {
  amend,
  createSignedTeam,
  join,
  sealedFor,
  share,
  stepUp,
  type TeamVault,
} from '../../../test/servers/signed-team.ts'
import { accept, deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { watchLog } from '../../../test/system/log.ts'
import { draftDeleteVault, draftPolicyItem, draftRemoveMembers } from '../team-trust/drafts.ts'
import { acceptVault } from '../team-trust/decisions.ts'
import { takeRejectedEdits } from './rejected-edits.ts'

interface Team {
  ada: Person
  ben: Person
  teamId: string
  vault: TeamVault
}
const ofBen = ({ ben, vault }: Team) => ({ params: { id: vault.id, userId: ben.userId } })

/**
 * Ben may still view the vault afterwards, so this case covers losing nothing but the right to
 * edit.
 */
const reduceRights = async (team: Team) => {
  const { ada, ben, teamId, vault } = team
  await amend(ada, teamId, ({ vaults }) => void (vaults[0]!.access[0]!.permission = 'view'))
  const keys = await sealedFor(ada, vault, ben)
  await ada.api['vaults.members.grant']({ ...ofBen(team), body: { permission: 'view', keys } })
}
const withdrawAccess = async (team: Team) => {
  await amend(team.ada, team.teamId, ({ vaults }) => void (vaults[0]!.access = []))
  await team.ada.api['vaults.members.revoke'](ofBen(team))
}
const removeMember = async ({ ada, ben: { userId }, teamId }: Team) => {
  await amend(ada, teamId, (draft) => draftRemoveMembers(draft, [userId]))
  await ada.api['teams.members.remove']({ params: { id: teamId, userId }, body: { mode: 'convert' } })
}
const deleteVault = async ({ ada, teamId, vault }: Team) => {
  await stepUp(ada)
  await amend(ada, teamId, (draft) => draftDeleteVault(draft, vault.id))
  await ada.api['vaults.delete']({ params: { id: vault.id } })
}
/**
 * Ben revokes his own device through his own account; the team and its vault stay as they are.
 */
const revokeDevice = async ({ ben }: Team) => {
  await ben.api['devices.revoke']({ params: { id: ben.device.id } })
}
/**
 * Sets the rule under which the last test expects no copies in Ben's own vault.
 */
const forbidCopies = ({ ada, teamId }: Team) =>
  amend(ada, teamId, (draft) =>
    draftPolicyItem(draft, draft, 'items.copyOut', { value: 'sameTeamOnly', mode: 'locked' }),
  )

test.each([
  ['the rights are reduced', reduceRights],
  ['the access is withdrawn', withdrawAccess],
  ['the person is removed from the team', removeMember],
  ['the vault is deleted', deleteVault],
  ['the device is removed from the account', revokeDevice],
])('if %s, unsent edits are kept in the person’s own vault, and told by name', async (_, end) => {
  watchLog()
  const { team, member, edit } = await start()
  await edit()
  await end(team)
  member.engine.markVaultsStale()
  await member.engine.syncNow()
  // The personal vault is the one that belongs to no team.
  const own = (await member.store.listVaults()).find(({ teamId }) => teamId === null)!
  const kept = await member.store.listItems({ type: ['host', 'identity', 'key'], vaultId: own.id })
  const [identity, key] = [kept.find(({ type }) => type === 'identity')!, kept.find(({ type }) => type === 'key')!]
  // The edited host, the new host, the login and the key. The tag was waiting too, but it is not
  // copied and turns up in the second notice below.
  expect(kept).toHaveLength(4)
  expect(kept).toContainEqual(expect.objectContaining({ label: 'web (conflict)', notes: 'an hour of notes' }))
  // The copies have new ids, so the references of the new host must lead to the copied login and
  // key and not to those left in the team.
  expect(kept).toContainEqual(
    expect.objectContaining({ label: 'new (conflict)', config: { identityId: identity.id, keyId: key.id } }),
  )
  expect(identity).toMatchObject({ password: 'mine' })
  // What others have entered stays in the team.
  expect(JSON.stringify(kept)).not.toContain('hunter2')
  // One call to keepRejectedEdits notes the kept names first and the lost ones second, and the
  // test relies on that order.
  const [told, ...others] = await takeRejectedEdits(member.store)
  expect(told).toMatchObject({ vaultName: 'Servers', areKept: true })
  expect(new Set(told!.names)).toEqual(new Set(kept.map(recordName)))
  expect(others).toEqual([{ vaultName: 'Servers', areKept: false, names: ['tag'] }])
  // Taking the notices clears them, and another sync must not find the same edits again.
  await member.engine.syncNow()
  expect(await takeRejectedEdits(member.store)).toEqual([])
})

test('what only the device has noted in a record is no edit of the person', async () => {
  const { team, member, host } = await start()
  const stored = (await member.store.getItem(host.id))!
  // Apart from the date, just osId differs from the synced version. isSameWriting does not count
  // that as writing, so the row is skipped before it can be copied or noted as lost.
  await member.store.putItem({ ...stored, osId: 'debian', updatedAt: Date.now() } as typeof host)
  await withdrawAccess(team)
  member.engine.markVaultsStale()
  await member.engine.syncNow()
  expect(await member.store.listItems({ type: 'host' })).toEqual([])
  expect(await takeRejectedEdits(member.store)).toEqual([])
})

test('what a team keeps to itself is only told by name', async () => {
  watchLog()
  const { team, member, edit } = await start()
  await forbidCopies(team)
  member.engine.markVaultsStale()
  // The policy has to reach the device before the edits are made, and they must stay unsent after
  // it.
  await sync(member)
  await edit()
  await withdrawAccess(team)
  member.engine.markVaultsStale()
  await member.engine.syncNow()
  expect(await member.store.listItems({ type: ['host', 'identity', 'key'] })).toEqual([])
  // Without copies, the notice about lost names is the first one. It may name more than the two
  // hosts, hence arrayContaining.
  const [told] = await takeRejectedEdits(member.store)
  expect(told).toMatchObject({ areKept: false, names: expect.arrayContaining(['web', 'new']) })
})

/** A member's device with a host of the team, which it then edits without a connection. */
async function start() {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const owner = await deviceOf(server.url, ada)
  await sync(owner)
  await owner.engine.decide((trust) => acceptVault(trust, vault.id))
  // Ada enters this password, so it must not appear in Ben's copies. It equals the one in the
  // synced base, and that is how withOwnSecrets tells it from his own.
  const host = hostIn(vault, { label: 'web', config: { password: 'hunter2' } })
  await owner.store.putItem(host)
  await sync(owner)
  const member = await deviceOf(server.url, ben)
  await accept(member.engine, teamId)
  await sync(member)
  // Covers both kinds of edit: "web" changes a record that was synced before, while the key, the
  // login, the tag and the host "new" have never been sent. Nothing syncs here, so they all keep
  // waiting.
  const edit = async () => {
    const stored = (await member.store.getItem(host.id))!
    const [key, login] = [keyIn(vault), identityIn(vault, { label: 'login', password: 'mine' })]
    await member.store.putItem({ ...stored, notes: 'an hour of notes', updatedAt: Date.now() } as typeof host)
    for (const added of [key, login, tagIn(vault, 'tag')]) await member.store.putItem(added)
    await member.store.putItem(hostIn(vault, { label: 'new', config: { identityId: login.id, keyId: key.id } }))
  }
  return { team: { ada, ben, teamId, vault }, member, host, edit }
}
