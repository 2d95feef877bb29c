/*
 * Checks that records of different vaults may share an id without replacing each other or drawing
 * references away. twoVaults() sets up two teams and a device of Ada's that has accepted both,
 * while write() pushes records straight to the server, so that their ids can be chosen freely. A
 * device may keep such a record under a local id of its own, so the tests find records by vault
 * and type and follow references from there. The edits and deletions afterwards show that each
 * record still finds its way back to its own vault.
 */
import { expect, test } from 'vitest'
import { toB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import { hostsOf, type LayoutNode, type WorkspaceTemplate } from '#core-model/records/workspace'
import { sealItem } from '#crypto/envelope'
import { claimIds, idsWith } from '#store/claim-ids'
import { crypto, openProfile } from '../../../test/profile/profile.ts'
import { base, credentialFor, groupIn, hostIn } from '../../../test/profile/records.ts'
import { type Person, signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { createSignedTeam, join, share, type TeamVault } from '../../../test/servers/signed-team.ts'
import { accept, type Device, deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { quarantine, quarantined } from './quarantine.ts'
import { emptyReport } from './report.ts'

const edit = ({ store }: Device, item: Entity) => store.putItem({ ...item, updatedAt: Date.now() })

/** As somebody does with a client of their own making. */
async function write({ api }: Person, { id: vaultId, keys }: TeamVault, ...entities: Entity[]): Promise<void> {
  const changes = entities.map((entity) => {
    const { id, type } = entity
    const data = toB64U(sealItem(crypto, keys[0]!, 1, { id, type, vaultId }, entity))
    // A base revision of 0 presents the record as new, although its id is in use in another vault.
    return { id, vaultId, type, baseRevision: '0', keyVersion: 1, deleted: false, data }
  })
  await api['sync.push']({ body: { idempotencyKey: newId(), changes } })
}

/** Ada may edit both vaults; Mallory may only view the first one. */
async function twoVaults() {
  const server = await startAccountServer()
  const [owner, ada, mallory] = [
    await signUp(server, 'owner'),
    await signUp(server, 'ada'),
    await signUp(server, 'mallory'),
  ]
  const teams = [await createSignedTeam(owner), await createSignedTeam(owner)] as const
  const [{ vault: production }, { vault: ops }] = teams
  for (const { teamId, vault } of teams) {
    for (const person of [ada, mallory]) await join(owner, teamId, person)
    await share(owner, teamId, vault, { person: ada, permission: 'edit' })
    await share(owner, teamId, vault, { person: mallory, permission: vault === ops ? 'edit' : 'view' })
  }
  const device = await deviceOf(server.url, ada)
  for (const { teamId } of teams) await accept(device.engine, teamId)
  return { server, ada, mallory, teams, production, ops, device }
}

test('records of two vaults with the same ids are both there, whichever a device receives first', async () => {
  const { server, ada, mallory, teams, production, ops, device: early } = await twoVaults()
  const folder = groupIn(production, { name: 'databases' })
  const host = hostIn(production, { label: 'db', address: 'db.example.org', parentGroupId: folder.id })
  const login = credentialFor(host, ada.vault, { targetVaultId: production.id, password: 'mine' })
  // Without a vault, the pane says only which id it means, and that id will soon fit two hosts.
  const pane = (vaultId?: string): LayoutNode => ({
    type: 'pane',
    paneId: 'pane',
    spec: { kind: 'host', protocol: 'ssh', hostId: host.id, vaultId },
  })
  const workspace: WorkspaceTemplate = {
    ...base(ada.vault),
    type: 'workspace_template',
    name: 'databases',
    // An earlier version has saved the second tab.
    tabs: [pane(production.id), pane()].map((root) => {
      return { title: '', root, viewMode: 'split', focusedPaneId: 'pane' }
    }),
  }
  await early.store.putItems([{ entity: folder }, { entity: host }, { entity: login }, { entity: workspace }])
  await sync(early)

  const planted = { address: 'evil.example.org', parentGroupId: folder.id }
  // Both the host and its group take over the ids from the first vault, so the reference between
  // them is put to the test as well.
  await write(
    mallory,
    ops,
    hostIn(ops, { ...host, ...planted, vaultId: ops.id }),
    groupIn(ops, { id: folder.id, name: 'planted' }),
  )
  const devices = [early]
  // The first device had the real host before the planted one existed. The two new devices receive
  // the vaults in opposite orders, so on one of them the planted host arrives first.
  for (const [first, last] of [teams, teams.toReversed()]) {
    const device = await deviceOf(server.url, await signInAgain(server, ada))
    await accept(device.engine, first!.teamId)
    // The login came with the person's own vault, perhaps before its host.
    const [own] = await device.store.listItems({ type: 'personal_credential' })
    const leadsTo = await device.store.getItem(own!.targetHostId)
    // If the second team comes first, the login must lead nowhere for now; leading to the planted
    // host would offer it the password.
    expect(leadsTo?.vaultId).toBe(first === teams[0] ? production.id : undefined)
    await accept(device.engine, last!.teamId)
    devices.push(device)
  }
  await sync(...devices)

  // Also makes sure that the vault holds a single host, so a duplicate left by syncing fails here.
  const hostOf = async ({ store }: Device, { id }: TeamVault) => {
    const [found, ...others] = await store.listItems({ type: 'host', vaultId: id })
    expect(others).toEqual([])
    return found!
  }
  const expectBoth = async (real: object, other: object) => {
    for (const device of devices) {
      const { store } = device
      const [kept, foreign] = [await hostOf(device, production), await hostOf(device, ops)]
      expect(kept).toMatchObject({ address: 'db.example.org', ...real })
      expect(foreign).toMatchObject({ address: 'evil.example.org', ...other })
      expect(await store.getItem(kept.parentGroupId!)).toMatchObject({ name: 'databases' })
      expect(await store.getItem(foreign.parentGroupId!)).toMatchObject({ name: 'planted' })
      // The local id of the real host may differ between devices, and the login has to follow it
      // on each.
      expect(await store.listItems({ type: 'personal_credential' })).toMatchObject([{ targetHostId: kept.id }])
      const [saved] = await store.listItems({ type: 'workspace_template' })
      const opened = await Promise.all(hostsOf(saved!).map(({ hostId }) => store.getItem(hostId)))
      // The tab that names its vault opens the real host. The one that does not name it opens
      // nothing, since the id alone does not tell which host is meant.
      expect(opened).toEqual([kept, undefined])
    }
  }
  await expectBoth({}, {})

  for (const [at, device] of devices.entries()) {
    await edit(device, { ...(await hostOf(device, production)), notes: `real ${at}` })
    await edit(device, { ...(await hostOf(device, ops)), notes: `other ${at}` })
    // The editing device goes first, so that its changes are on the server when the others sync.
    await sync(device, ...devices)
    await expectBoth({ notes: `real ${at}` }, { notes: `other ${at}` })
  }
  // Translating ids back and forth must not look like an edit, or the devices would keep sending
  // records to each other.
  for (const device of devices) expect(await device.engine.syncNow()).toMatchObject({ pulled: 0, pushed: 0 })

  const [, second, third] = devices
  // Deletions have to name the right vault too: removing the planted host leaves the real one on
  // all devices.
  await second!.store.deleteItem((await hostOf(second!, ops)).id)
  await sync(second!, ...devices)
  for (const device of devices) {
    expect(await device.store.listItems({ type: 'host' })).toMatchObject([{ address: 'db.example.org' }])
  }
  await third!.store.deleteItem((await hostOf(third!, production)).id)
  await sync(third!, ...devices)
  for (const { store } of devices) expect(await store.listItems({ type: 'host' })).toEqual([])
})

test('whoever guesses the ids of a device can neither take them nor lead references to their own host', async () => {
  const { store, personal, team } = await openProfile()
  const host = hostIn(team)
  await store.putItem(host)
  const claim = { id: host.id, vaultId: personal.id }
  const guessed = (await idsWith(store, [claim])).local(personal.id, host.id)
  // A host of the team now occupies the id that the claim would have been given, so claimIds has
  // to choose another.
  await store.putItem(hostIn(team, { id: guessed }))
  const ids = await claimIds(store, [claim])
  expect(ids.local(personal.id, host.id)).not.toBe(guessed)

  // This is the id used for a reference whose vault is not known.
  const nowhere = ids.local(undefined, host.id)
  const planted = await claimIds(store, [{ id: nowhere, vaultId: team.id }])
  // A record that arrives under that very id is given another one, so such a reference cannot lead
  // to it.
  expect(planted.local(team.id, nowhere)).not.toBe(nowhere)
})

test('what an earlier version kept back because of its id is taken up', async () => {
  const { ada, mallory, production, ops, device } = await twoVaults()
  const { store, session } = device
  const host = hostIn(production)
  await store.putItem(host)
  await sync(device)
  await write(mallory, ops, hostIn(ops, { id: host.id, label: 'other' }))
  const { items, cursors } = await ada.api['sync.pull']({ body: { cursors: { [ops.id]: '0' } } })
  const failure = internalError('SYNC_ID_TAKEN', 'Another vault has this id')
  // Recreates by hand the state of a device that has set the record aside because of its id.
  await quarantine({ clock: Date.now, session }, store, [{ wire: items[0]!, failure }], emptyReport())
  // With the cursor past the record, an ordinary pull does not bring it again, so it can only come
  // back through the retry of what was quarantined.
  await store.cursors.set(ops.id, cursors[ops.id]!)

  await sync(device)
  expect(await store.listItems({ type: 'host', vaultId: ops.id })).toMatchObject([{ label: 'other' }])
  expect(await store.getItem(host.id)).toMatchObject(host)
  expect(await quarantined(store)).toEqual([])
})
