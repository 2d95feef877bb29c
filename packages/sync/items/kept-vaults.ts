import { z } from 'zod'
import type { Entity, Vault } from '#core-model/records/entities'
import { SyncedSettings } from '#core-model/settings/synced-settings'
import { PRIMARY_LOCAL_META } from '#services/vaults/personal-vault'
import { settingsId } from '#services/device/settings-storage'
import type { Store } from '#store/store'

const Account = z.object({ userId: z.string(), serverUrl: z.string(), email: z.string() })
export type KeptAccount = z.infer<typeof Account>

/** For vaults that were kept as local ones: the account that each belonged to, and its settings at that time. */
export const KeptVaults = z.record(z.string(), Account.extend({ settings: SyncedSettings.optional().catch(undefined) }))
export const KEPT_VAULTS = 'sync.keptVaults'
export const ACCOUNT_META = 'sync.account'

export async function noteKeptVault(store: Store, { id }: Vault): Promise<void> {
  const account = Account.safeParse(await store.meta.get(ACCOUNT_META)).data
  if (!account) return
  const kept = KeptVaults.safeParse(await store.meta.get(KEPT_VAULTS)).data
  await store.meta.set(KEPT_VAULTS, { ...kept, [id]: { ...account, settings: await sentSettings(store, id) } })
}

/** The account that the person's own vault belonged to before it was kept. */
export async function lastAccount(store: Store): Promise<Pick<KeptAccount, 'serverUrl' | 'email'> | undefined> {
  const kept = KeptVaults.safeParse(await store.meta.get(KEPT_VAULTS)).data
  const last = kept?.[String(await store.meta.get(PRIMARY_LOCAL_META))]
  return last && { serverUrl: last.serverUrl, email: last.email }
}

/** The settings that the account had when it left this device, so that what was changed since counts. */
export async function settingsAtSignOut(
  store: Store,
  { type, vaultId }: Pick<Entity, 'type' | 'vaultId'>,
): Promise<SyncedSettings | undefined> {
  if (type !== 'synced_settings') return undefined
  return KeptVaults.safeParse(await store.meta.get(KEPT_VAULTS)).data?.[vaultId]?.settings
}

async function sentSettings(store: Store, vaultId: string): Promise<Entity | undefined> {
  const id = await settingsId(store, vaultId)
  const whole = await store.getWhole(id)
  const sent = (await store.getItem(id))?.dirty ? whole?.base : whole?.entity
  if (sent?.type !== 'synced_settings') return undefined
  // Without lists: an element that one side lacks may be new on the other, or come from elsewhere, and is kept.
  const values = Object.entries(sent.values).filter(([, value]) => typeof value !== 'object')
  return { ...sent, values: Object.fromEntries(values) }
}
