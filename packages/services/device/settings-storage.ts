import { idFromText } from '#core-model/records/stamps'
import { ACTION_IDS } from '#core-model/settings/shortcuts'
import { SETTINGS_META, SyncedSettingsPatch } from '#core-model/settings/synced-settings'
import { createLogger } from '#core-model/logger'
import { isRecord } from '#crypto/envelope'
import { isCryptoError } from '#crypto/provider'
import { claimId } from '#store/claim-ids'
import type { Store } from '#store/store'
import type { ServiceContext } from '../context.ts'
import { getPersonalVault } from '../vaults/personal-vault.ts'

const logger = createLogger('core-services:settings')

/** The stored settings that stay on this device. The others are in the personal vault, and synced with it. */
const LOCAL_META_KEY = 'settings.local'

/** Sync tells two first versions of the record apart by their times, also if devices save them at the same moment. */
const FIRST_SPREAD_MS = 1000

type Context = Pick<ServiceContext, 'store' | 'clock'>
type Values = Record<string, unknown>

/** Devices that create the record at the same time create the same one, so that sync merges their lists. */
export const settingsId = (store: Store, vaultId: string): Promise<string> =>
  claimId(store, { id: idFromText(`settings ${vaultId}`), vaultId })

/** All values that the person has set, on this device or another. Not validated. */
export async function readStoredSettings(context: Context): Promise<Values> {
  return { ...(await readLocal(context)), ...(await readSynced(context)).values }
}

/** Stores each value on this device or in the vault, depending on its setting. */
export async function storeSettings(context: Context, values: Values): Promise<void> {
  const { local, synced } = Object.groupBy(Object.entries(values), ([key]) =>
    SETTINGS_META.get(key)?.synced ? 'synced' : 'local',
  )
  if (local)
    await context.store.meta.set(LOCAL_META_KEY, { ...(await readLocal(context)), ...Object.fromEntries(local) })
  if (synced) await writeSynced(context, SyncedSettingsPatch.parse(Object.fromEntries(synced)))
}

async function readLocal({ store }: Context): Promise<Values> {
  const values = await store.meta.get(LOCAL_META_KEY).catch(async (error: unknown) => {
    if (!isCryptoError(error)) throw error
    logger.error('the settings of this device are damaged and start anew', { error })
    await store.meta.set(LOCAL_META_KEY, {})
    await store.loss.set(true)
  })
  return isRecord(values) ? values : {}
}

/** Several devices may each have created a record. If both have a setting, the newer record wins. */
async function readSynced(context: Context) {
  const { id: vaultId } = await getPersonalVault(context)
  const records = await context.store.listItems({ type: 'synced_settings', vaultId })
  records.sort((a, b) => a.updatedAt - b.updatedAt)
  const values: SyncedSettingsPatch = Object.assign({}, ...records.map((record) => record.values))
  return { vaultId, values, newest: records.findLast(({ teamHeads }) => !teamHeads) }
}

async function writeSynced(context: Context, changed: SyncedSettingsPatch): Promise<void> {
  const { vaultId, values, newest } = await readSynced(context)
  const ofNewerVersions = Object.entries(values.shortcuts ?? {}).filter(([id]) => !ACTION_IDS.some((own) => own === id))
  const shortcuts = changed.shortcuts && { ...Object.fromEntries(ofNewerVersions), ...changed.shortcuts }
  const now = context.clock()
  await context.store.putItem({
    id: newest?.id ?? (await settingsId(context.store, vaultId)),
    vaultId,
    type: 'synced_settings',
    createdAt: newest?.createdAt ?? now,
    updatedAt: newest ? Math.max(now, newest.updatedAt + 1) : now + Math.floor(Math.random() * FIRST_SPREAD_MS),
    values: { ...values, ...changed, ...(shortcuts && { shortcuts }) },
  })
}
