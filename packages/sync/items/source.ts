import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import { logUploadedMetaKey } from '#core-model/terminal/session-log'
import { isEditable, refusalOf } from '#core-model/records/rights'
import type { SyncPullResponse } from '#contract/api/sync'
import type { Store } from '#store/store'
import { filterInSlices } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import type { EngineContext } from './context.ts'
import { heldDeletions, planDeletions, plannedDeletions } from './held.ts'
import { queueOn } from './item-write.ts'
import { Marks } from './marks.ts'
import { relationOf } from './versions.ts'

const logger = createLogger('core-sync')

/** For each vault, what assigned the revisions of its items. */
const SOURCES = 'sync.sources'

/**
 * If a vault moves between an account and a shared folder, its revisions mean nothing to the new source. All of its
 * items are then compared with those there.
 */
export async function restartMovedVaults({ store, source, write }: EngineContext, vaults: readonly Vault[]) {
  const sources: Record<string, string> = Object(await store.meta.get(SOURCES))
  const moved = vaults.filter(({ id }) => sources[id] !== source)
  if (moved.length === 0) return
  await write(async (inner) => {
    for (const { id } of moved) {
      if (sources[id] !== undefined) await restartVault(inner, id, source)
      else await setSource(inner, id, source)
    }
  })
}

/** Makes `source` responsible for the vault's revisions from now on. */
export async function restartVault(store: Store, vaultId: string, source: string): Promise<void> {
  await setSource(store, vaultId, source)
  const items = await store.listItems({ vaultId })
  const marks = new Marks(store)
  const deleted = await store.listSynced(vaultId, { deleted: true })
  await marks.forgetNumbers(deleted.map(({ id }) => id))
  const forgotten = await marks.forgetNumbers(items.map(({ id }) => id))
  await marks.save()
  // Items without a number are in the queue already, and writing a large library again takes many seconds.
  const isNumbered = ({ revision, seq, dirty }: StoredRecord) => revision > 0 || seq !== undefined || !dirty
  const numbered = items.filter((item) => !item.localOnly && isNumbered(item))
  await queueOn(
    store,
    numbered.map((item) => (forgotten.has(item.id) ? { ...item, seq: undefined } : item)),
    0,
  )
  await store.cursors.set(vaultId, '0')
}

/** Queues items that the server once had and has lost, unless it has also reported their deletion. */
export async function queueLost(
  context: EngineContext,
  store: Store,
  vault: Vault,
  ranges: NonNullable<SyncPullResponse['lost']>[string],
): Promise<void> {
  if (ranges.length === 0 || !isEditable(vault)) return
  const { id: vaultId } = vault
  const losses = ranges.map(({ after, before }) => ({ after: Number(after), before: Number(before) }))
  const isLost = ({ revision }: { revision: number }) =>
    losses.some(({ after, before }) => revision > after && revision < before)
  const lostIds = async (deleted: boolean) =>
    (await filterInSlices(await store.listSynced(vaultId, { deleted }), isLost)).map(({ id }) => id)
  await store.outbox.deleteAgain(await lostIds(true))
  const ids = new Set(await lostIds(false))
  await withdrawDeletions(store, ids)
  if (ids.size === 0) return
  for (const { id } of [...(await plannedDeletions(store)), ...(await heldDeletions(store))]) ids.delete(id)
  const isOurs = (item: StoredRecord) => ids.has(item.id) && !item.dirty && mayAdd(context, vault, item)
  const lost = (await store.listItems({ vaultId })).filter(isOurs)
  if (lost.length === 0) return
  logger.warn('the server has lost items, which are sent again', { vaultId, count: lost.length })
  await queueOn(store, lost)
  // The content of the logs is uploaded again after the next start.
  for (const { id, type } of lost) if (type === 'session_log') await store.meta.set(logUploadedMetaKey(id), null)
}

/** Somebody has deleted an older version than the one that the server has lost. Its push then makes a copy. */
async function withdrawDeletions(store: Store, lost: ReadonlySet<string>): Promise<void> {
  const planned = await plannedDeletions(store)
  const marks = new Marks(store)
  const left = []
  for (const one of planned)
    if (!lost.has(one.id) || relationOf(await marks.of(one), one.deletion, { isLost: true }) !== 'forked')
      left.push(one)
  if (left.length < planned.length) await planDeletions(store, left)
}

/** If only signers may add hosts, their devices send lost ones. */
export const mayAdd = (
  { mayAddHosts }: Pick<EngineContext, 'mayAddHosts'>,
  vault: Vault | undefined,
  record: Pick<StoredRecord, 'type'>,
): boolean => !vault || refusalOf('add', record, vault, mayAddHosts) === undefined

async function setSource(store: Store, vaultId: string, source: string): Promise<void> {
  await store.meta.set(SOURCES, { ...Object(await store.meta.get(SOURCES)), [vaultId]: source })
}
