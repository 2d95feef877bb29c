/*
 * Stores four hosts in one shared vault and checks that `fleet.newHosts` reports only one: tagged,
 * last changed by somebody else and not yet approved on this device. Each of the other three
 * misses one of these conditions.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import type { Host } from '#core-model/hosts/hosts'
import { approve, deviceMeta } from '#services/approvals/approvals'
import { containerForTest } from '../../../test/main/container.ts'
import { hostIn, tagIn, vaultWith } from '../../../test/profile/records.ts'

test('a host that a colleague gives a tag is new until this device has connected to it', async () => {
  const { container, invoke } = await containerForTest()
  const { store } = container.app
  const team = { ...vaultWith('edit'), teamId: newId() }
  await store.upsertVault(team)
  const tag = tagIn(team, 'production')
  // A fresh `updatedBy` id and a `fromSync` revision make the host one that a colleague changed
  // and sync brought here.
  const receive = async (fields: Partial<Host>) => {
    const host = hostIn(team, { tagIds: [tag.id], updatedBy: newId(), ...fields })
    await store.putItem(host, { fromSync: { revision: 1 } })
    return host
  }
  await store.putItem(tag, { fromSync: { revision: 1 } })
  await invoke('entities.save', { entity: hostIn(team, { tagIds: [tag.id] }) })
  await receive({ tagIds: [] })
  const [theirs, known] = [await receive({}), await receive({})]
  // The approval alone sets `known` apart from `theirs`.
  await approve(deviceMeta(store), known.id, { profile: {}, origins: {} })
  expect(await invoke('fleet.newHosts', { tagIds: [tag.id], match: 'any' })).toEqual([theirs.id])
})
