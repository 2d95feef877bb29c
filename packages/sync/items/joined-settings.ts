import { isSameContent } from '#core-model/records/conflicts'
import { mergeSyncedSettings } from '#core-model/records/merge'
import type { Entity } from '#core-model/records/entities'
import type { SyncedSettings } from '#core-model/settings/synced-settings'
import { settingsId } from '#services/device/settings-storage'
import type { Store } from '#store/store'
import type { EngineContext } from './context.ts'
import { settingsAtSignOut } from './kept-vaults.ts'
import { idList } from './quarantine.ts'

const JOINED = 'sync.joinedSettings'

/** Of several records, the newest value of each setting counts. What this device brings along must not replace it. */
export const asOldest = <Item extends Entity>(item: Item): Item =>
  isOwnSettings(item) ? { ...item, updatedAt: 1 } : item

/** Called when a device joins an account or a folder, with the items that it brings along. */
export async function noteJoinedSettings(store: Store, items: readonly Entity[]): Promise<void> {
  const joined = items.filter(isOwnSettings).map(({ id }) => id)
  if (joined.length > 0) await store.meta.set(JOINED, joined)
}

/** Adds the settings that this device has brought along to those that were there before, which win. */
export async function mergeJoinedSettings({
  store,
  write,
  clock,
}: Pick<EngineContext, 'store' | 'write' | 'clock'>): Promise<void> {
  const joined = new Set(idList(await store.meta.get(JOINED)))
  if (joined.size === 0) return
  await write(async (inner) => {
    const records = (await inner.listItems({ type: 'synced_settings' })).filter(isOwnSettings)
    for (const own of records) {
      if (!joined.has(own.id)) continue
      const others = records.filter(({ id, vaultId }) => vaultId === own.vaultId && !joined.has(id))
      const id = await settingsId(inner, own.vaultId)
      const newest = others.toSorted((a, b) => a.updatedAt - b.updatedAt).at(-1) ?? {
        ...own,
        id,
        seq: undefined,
        values: {},
      }
      if (newest.id === own.id) continue
      const merged = mergeSyncedSettings(await settingsAtSignOut(inner, own), own, newest)
      if (!isSameContent(merged, newest))
        await inner.putItem({ ...merged, updatedAt: Math.max(clock(), newest.updatedAt + 1) })
      await inner.deleteItem(own.id)
    }
    await inner.meta.set(JOINED, null)
  })
}

function isOwnSettings<Item extends Entity>(item: Item): item is Item & SyncedSettings {
  return item.type === 'synced_settings' && !item.teamHeads
}
