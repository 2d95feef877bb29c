import { expect, test } from 'vitest'
import { openProfile } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { tryToLoseMovedEdits } from '../../../test/servers/moving-trial.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { KEPT_VAULTS } from '../items/kept-vaults.ts'
import { joinLocalVaults } from './join.ts'

test('local data moves into the account as new items, and vaults kept from another account stay', async () => {
  const { store, personal, addVault } = await openProfile()
  const local = { kind: 'local', teamId: null } as const
  const [own, other] = [await addVault(local), await addVault({ ...local, name: 'Personal '.repeat(7) })]
  await store.meta.set(KEPT_VAULTS, { [other.id]: { userId: 'u', serverUrl: 's', email: 'bob@example.com' } })
  const [numbered, stays, gone, his] = [hostIn(own), hostIn(own), hostIn(own), hostIn(other)]
  // The numbering of a shared folder.
  await store.putItem({ ...numbered, seq: 1e15 }, { fromSync: { revision: 1e15 } })
  await store.putItem(stays, { localOnly: true })
  for (const host of [gone, his]) await store.putItem(host)
  await store.deleteItem(gone.id)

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

test.each(['folder', 'account'] as const)(
  'devices that move between a folder and an account, first in the %s, lose no edit and accuse nobody',
  async (start) => {
    let state = 20_261_228
    // A fixed sequence, so that failures can be reproduced.
    const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below
    const server = await startAccountServer()
    const { hosts } = await tryToLoseMovedEdits({ server, folder: temporaryFolder(), start, steps: 40, random })
    expect(hosts).toBeGreaterThan(0)
  },
)
