/*
 * Checks what becomes of a profile's local data when it joins an account. The first test runs
 * `joinLocalVaults` alone on a prepared store, the second takes one device from an account to a
 * shared folder and back through a test server, and the last has devices move in pseudo-random
 * steps. Each looks at the items that remain at the end.
 */
import { expect, onTestFinished, test } from 'vitest'
import { enable, openFolderDevice } from '../../../test/profile/folder-trial.ts'
import { openProfile } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { signIn, tryToLoseMovedEdits } from '../../../test/servers/moving-trial.ts'
import { deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { detachAccount } from '../items/detach.ts'
import { KEPT_VAULTS } from '../items/kept-vaults.ts'
import { joinLocalVaults } from './join.ts'

test('local data moves into the account as new items, and vaults kept from another account stay', async () => {
  const { store, personal, addVault } = await openProfile()
  const local = { kind: 'local', teamId: null } as const
  // The repeated name is 63 characters long, so the owner's suffix cannot fit within the limit of
  // 64 and the cut is tested too.
  const [own, other] = [await addVault(local), await addVault({ ...local, name: 'Personal '.repeat(7) })]
  await store.meta.set(KEPT_VAULTS, { [other.id]: { userId: 'u', serverUrl: 's', email: 'bob@example.com' } })
  const [numbered, stays, gone, his] = [hostIn(own), hostIn(own), hostIn(own), hostIn(other)]
  // The numbering of a shared folder.
  await store.putItem({ ...numbered, seq: 1e15 }, { fromSync: { revision: 1e15 } })
  await store.putItem(stays, { localOnly: true })
  for (const host of [gone, his]) await store.putItem(host)
  await store.deleteItem(gone.id)

  // The second call must change nothing. The cut name does not end with the full suffix, so the
  // suffix is added again, but cutting at 64 characters gives the same name.
  await joinLocalVaults(store)
  await joinLocalVaults(store)
  const waiting = await store.outbox.waiting([personal.id, own.id], 10)
  expect(waiting).toMatchObject([{ itemId: numbered.id, vaultId: personal.id, baseRevision: 0 }])
  expect(await store.getItem(numbered.id)).toMatchObject({ vaultId: personal.id, revision: 0 })
  expect(await store.getItem(numbered.id)).not.toHaveProperty('seq')
  expect(await store.getItem(stays.id)).toMatchObject({ vaultId: personal.id, localOnly: true })
  expect(await store.getItem(his.id)).toMatchObject({ vaultId: other.id })
  const names = (await store.listVaults()).filter(({ kind }) => kind === 'local').map(({ name }) => name)
  expect(names).toEqual([`${other.name} (bob@example.com)`.slice(0, 64)])
})

test('what was edited or deleted while the device was in a shared folder comes back neither old nor as a copy', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const ada = await signUp(proxy, 'ada')
  const [device, owner] = [await openFolderDevice(), await openFolderDevice()]
  onTestFinished(() => Promise.all([device.app.close(), owner.app.close()]).then(() => {}))
  const folder = temporaryFolder()
  // The vault gets the folder's id, which is not that of the account.
  await enable(owner, folder)

  const { store, vaults } = device.app
  let engine = await signIn(device, ada, server)
  const [edited, deleted, unanswered] = ['edited', 'deleted', 'unanswered'].map((label) => hostIn(ada.vault, { label }))
  await store.putItems([edited!, deleted!].map((entity) => ({ entity })))
  await engine.syncNow()
  await store.putItem(unanswered!)
  // The answer is lost.
  proxy.on('sync.push', async (_, forward) => {
    // The server gets the push before the answer is dropped, so the account has an item whose
    // arrival the device never learns of.
    await forward()
    return undefined
  })
  await engine.syncNow()

  engine.dispose()
  await detachAccount(store)
  await store.deleteItem(unanswered!.id)
  await enable(device, folder)
  const { id: vaultId } = await vaults.personal()
  // With the same id, the edit below would not have to cross from one vault to another.
  expect(vaultId).not.toBe(ada.vault.id)
  await store.putItem({ ...edited!, vaultId, notes: 'new', updatedAt: Date.now() })
  await store.deleteItem(deleted!.id)
  engine = await signIn(device, await signInAgain(server, ada), server)
  const second = await deviceOf(server.url, await signInAgain(server, ada))
  // The first and third entries carry the moved device's engine, with the new device between them,
  // so that changes can travel both ways.
  await sync({ ...second, engine }, second, { ...second, engine })
  engine.dispose()
  // `toMatchObject` also compares the length of an array, so a deleted item that returns or a
  // second copy of the edited one fails here.
  for (const at of [device.app, second])
    expect(await at.store.listItems({ type: 'host' })).toMatchObject([{ label: 'edited', notes: 'new' }])
})

test.each(['folder', 'account'] as const)(
  'devices that move between a folder and an account, first in the %s, lose no edit and accuse nobody',
  async (start) => {
    // Starts anew for both cases. With `below` 10, the first state is 924677403 and the result 3.
    // The product stays under 2^53, so the arithmetic is exact.
    let state = 20_261_228
    // A fixed sequence, so that failures can be reproduced.
    const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below
    const server = await startAccountServer()
    const { hosts } = await tryToLoseMovedEdits({ server, folder: temporaryFolder(), start, steps: 40, random })
    expect(hosts).toBeGreaterThan(0)
  },
)
