import { isRecord } from '#crypto/envelope'
import type { Store } from '#store/store'

/** For each original whose deletion waits, the id of the copy in the other vault. */
const UNSENT_MOVES = 'moves.unsent'

export async function noteMove(store: Store, newIds: ReadonlyMap<string, string>): Promise<void> {
  const moves = [...(await unsentMoves(store)), ...newIds]
  const waiting = await store.outbox.find(moves.map(([from]) => from))
  // A copy that has moved on itself is not sent. What counts is where the record is now.
  const left = moves.flatMap(([from, to]) => (waiting.has(from) ? [[from, newIds.get(to) ?? to]] : []))
  await store.meta.set(UNSENT_MOVES, Object.fromEntries(left))
}

/**
 * Called when copies are discarded that the server never had, because the person may no longer write to their vault.
 * The next sync then finds the originals on the server, as their deletion is not sent either.
 */
export async function takeBackMoves(store: Store, discarded: ReadonlySet<string>): Promise<void> {
  const waiting = await store.outbox.find(await originalsOf(store, discarded))
  const deletions = [...waiting.values()].filter(({ op }) => op === 'delete')
  await store.outbox.ack(deletions.map(({ seq }) => seq))
  await store.deleteItems(deletions.map(({ itemId: id }) => ({ id, options: { fromSync: { revision: 0 } } })))
  for (const vaultId of new Set(deletions.map((deletion) => deletion.vaultId))) await store.cursors.set(vaultId, '0')
}

/** While the copies cannot be sent, the deletion of these must not be either: other devices would have neither. */
export async function originalsOf(store: Store, copies: ReadonlySet<string>): Promise<string[]> {
  // A move of thousands stays noted, and must not slow down every push.
  if (copies.size === 0) return []
  return (await unsentMoves(store)).flatMap(([from, to]) => (copies.has(to) ? from : []))
}

async function unsentMoves(store: Store): Promise<[from: string, to: string][]> {
  const stored = await store.meta.get(UNSENT_MOVES)
  return Object.entries(isRecord(stored) ? stored : {}).filter(
    (move): move is [string, string] => typeof move[1] === 'string',
  )
}
