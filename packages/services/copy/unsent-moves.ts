import { isRecord } from '#crypto/envelope'
import type { OutboxEntry } from '#store/side-tables'
import type { Store } from '#store/store'

/** For each original whose deletion waits, the id of the copy in the other vault. */
const UNSENT_MOVES = 'moves.unsent'

export async function noteMove(store: Store, newIds: ReadonlyMap<string, string>): Promise<void> {
  const before = await unsentMoves(store)
  await store.meta.set(UNSENT_MOVES, Object.fromEntries([...before, ...newIds]))
}

/**
 * Called when copies are discarded that the server never had, because the person may no longer write to their vault.
 * The next sync then finds the originals on the server, as their deletion is not sent either.
 */
export async function takeBackMoves(store: Store, discarded: ReadonlySet<string>): Promise<void> {
  const originals = [...(await unsentMoves(store))].flatMap(([from, to]) => (discarded.has(to) ? from : []))
  const deletions = [...(await store.outbox.find(originals)).values()].filter(({ op }) => op === 'delete')
  await store.outbox.ack(deletions.map(({ seq }) => seq))
  await store.deleteItems(deletions.map(({ itemId: id }) => ({ id, options: { fromSync: { revision: 0 } } })))
  for (const vaultId of new Set(deletions.map((deletion) => deletion.vaultId))) await store.cursors.set(vaultId, '0')
}

/**
 * The originals whose deletion must not be sent yet, because their copies are blocked: other devices would have neither.
 */
export async function blockedMoves(store: Store, isBlocked: (copy: OutboxEntry) => boolean): Promise<string[]> {
  const moves = await unsentMoves(store)
  const copies = await store.outbox.find(moves.map(([, to]) => to))
  return moves.flatMap(([from, to]) => {
    const copy = copies.get(to)
    return copy?.baseRevision === 0 && isBlocked(copy) ? from : []
  })
}

async function unsentMoves(store: Store): Promise<[from: string, to: string][]> {
  const stored = await store.meta.get(UNSENT_MOVES)
  const moves = isRecord(stored) ? Object.entries(stored) : []
  const waiting = await store.outbox.find(moves.map(([from]) => from))
  return moves.flatMap(([from, to]) => (waiting.has(from) && typeof to === 'string' ? [[from, to]] : []))
}
