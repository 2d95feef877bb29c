/*
 * Checks what stays with a device, and what it may claim, when two team members sync a shared
 * vault through a test account server. `start` builds the state from which the tests begin, a host
 * that both devices have. Each test then changes one store and lets `sync` carry the change over,
 * with the sender named before the receiver.
 */
import { expect, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import { hostIn } from '../../../test/profile/records.ts'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { createSignedTeam, join, share } from '../../../test/servers/signed-team.ts'
import { accept, deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { logIn } from '../../../test/window/recordings.ts'
import { acceptVault } from '../team-trust/decisions.ts'
import { queueWithheldLogs } from './log-chunks.ts'

/** The devices of two members who share a host. */
async function start() {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const owner = await deviceOf(server.url, ada)
  await sync(owner)
  await owner.engine.decide((trust) => acceptVault(trust, vault.id))
  const host = hostIn(vault)
  // Saved and sent before the member's device is opened, so that its first sync after accepting
  // the team brings the host.
  await owner.store.putItem(host)
  await sync(owner)
  const member = await deviceOf(server.url, ben)
  await accept(member.engine, teamId)
  await sync(member)
  return { owner, member, vault, host }
}

test("a colleague's edit of a host leaves the system that this device has found out", async () => {
  const { owner, member, host } = await start()
  await member.store.rewriteItems([host.id], (entity): Host => ({
    ...(entity as Host),
    osId: 'debian',
    osVersion: '12',
  }))
  // Built from the host as first saved, so it does not carry the system. Taken over whole, it
  // would erase `debian` on the member's device.
  await owner.store.putItem({ ...host, notes: 'moved', updatedAt: Date.now() })
  await sync(owner, member)
  expect(await member.store.getItem(host.id)).toMatchObject({ notes: 'moved', osId: 'debian', osVersion: '12' })
})

test('logs from before they were synced reach colleagues only if the person says so', async () => {
  const { owner, member, vault } = await start()
  const [before, after] = [logIn(vault, 'before'), logIn(vault, 'after')]
  const read = async () => (await owner.store.listItems({ type: 'session_log' })).map(({ hostLabel }) => hostLabel)
  // Turning the setting on later does not send this log: the first `read` finds `after` alone,
  // until `queueWithheldLogs` is called.
  await member.store.putItem(before)
  await sync(member)
  member.settings['sync.syncLogs'] = true
  await member.store.putItem(after)
  await sync(member, owner)
  expect(await read()).toEqual(['after'])
  await queueWithheldLogs(member.store, await member.store.listVaults())
  await sync(member, owner)
  expect((await read()).toSorted()).toEqual(['after', 'before'])
})

test('each device knows who has sent a log, whoever it names as its author or comments on it', async () => {
  const { owner, member, vault } = await start()
  member.settings['sync.syncLogs'] = true
  const log = logIn(vault, 'forged', { authorUserId: owner.person.userId })
  await member.store.putItem(log)
  await sync(member, owner)
  const received = await owner.store.getItem(log.id)
  // The owner is now both the named author and the last to edit, yet `updatedBy` must still name
  // the member who sent the log.
  await owner.store.putItem({ ...(received as typeof log), comment: 'Not mine', updatedAt: Date.now() })
  await sync(owner, member)
  for (const { store } of [owner, member])
    expect(await store.getItem(log.id)).toMatchObject({ comment: 'Not mine', updatedBy: member.person.userId })
})
