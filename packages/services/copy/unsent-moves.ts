import { isHistoryType } from '#core-model/records/history'
import { isRecord } from '#crypto/envelope'
import type { Store } from '#store/store'
import { filterInSlices, mapInSlices } from '#store/time-slice'
import { stripRowMeta } from '../vaults/vault-rules.ts'
import { remap } from './remap.ts'

/** For each original whose deletion waits, the id of the copy in the other vault. */
const UNSENT_MOVES = 'moves.unsent'

export async function noteMove(store: Store, newIds: ReadonlyMap<string, string>): Promise<void> {
  const known = await unsentMoves(store)
  const waiting = await store.outbox.find([...known.map(([from]) => from), ...newIds.keys()])
  const before = await filterInSlices(known, ([from]) => waiting.has(from))
  // A copy that moves on before it is sent leaves the first original as the one to go back to.
  const passed = new Set(before.map(([, to]) => to))
  const moves: Record<string, string> = {}
  await mapInSlices(before, ([from, to]) => (moves[from] = newIds.get(to) ?? to))
  await mapInSlices(newIds, ([from, to]) => waiting.has(from) && !passed.has(from) && (moves[from] = to))
  await store.meta.set(UNSENT_MOVES, moves)
}

/**
 * Called before copies are discarded that the server never had, because the person may no longer write to their vault.
 * The next sync then finds the originals on the server, as their deletion is not sent either. Those that were never sent,
 * or whose vault has left its account, are made from the copies.
 */
export async function takeBackMoves(store: Store, discarded: ReadonlySet<string>): Promise<void> {
  const moves = new Map((await unsentMoves(store)).filter(([, to]) => discarded.has(to)))
  const waiting = await store.outbox.find([...moves.keys()])
  const deletions = [...waiting.values()].filter(({ op }) => op === 'delete')
  const local = new Set((await store.listVaults()).flatMap(({ id, kind }) => (kind === 'local' ? id : [])))
  const served = deletions.filter(({ baseRevision, vaultId }) => baseRevision > 0 && !local.has(vaultId))
  await store.outbox.ack(served.map(({ seq }) => seq))
  await store.deleteItems(served.map(({ itemId: id }) => ({ id, options: { fromSync: { revision: 0 } } })))
  for (const vaultId of new Set(served.map((deletion) => deletion.vaultId))) await store.cursors.set(vaultId, '0')

  const oldIds = new Map([...moves].map(([from, to]) => [to, from]))
  for (const { itemId: id, vaultId } of new Set(deletions).difference(new Set(served))) {
    const copy = await store.getItem(moves.get(id)!)
    if (copy) await store.putItem({ ...remap(stripRowMeta(copy), oldIds, null), id, vaultId })
  }
}

/** The moves whose copy the server does not have yet. Without history, which is sent minutes later. */
export async function waitingMoves(
  store: Store,
  syncedVaults: ReadonlySet<string>,
): Promise<[from: string, to: string][]> {
  const moves = await unsentMoves(store)
  const rows = await store.outbox.find(moves.map(([, to]) => to))
  return moves.filter(([, to]) => {
    const row = rows.get(to)
    return row?.op === 'upsert' && !isHistoryType(row.type) && row.baseRevision === 0 && syncedVaults.has(row.vaultId)
  })
}

async function unsentMoves(store: Store): Promise<[from: string, to: string][]> {
  const stored = await store.meta.get(UNSENT_MOVES)
  const moves = isRecord(stored) ? stored : {}
  return mapInSlices(Object.keys(moves), (from) => [from, String(moves[from])])
}
