import { z } from 'zod'
import type { EntityType } from '#core-model/base'
import { isCopiedInConflict, isSameWriting, makeConflictCopy } from '#core-model/records/conflicts'
import type { Entity, Vault } from '#core-model/records/entities'
import { mapSecrets, secretFieldsOf, secretIn } from '#core-model/records/entity-secrets'
import { isHistoryType } from '#core-model/records/history'
import { recordName } from '#core-model/records/record-name'
import { remap } from '#services/copy/remap'
import { waitingMoves } from '#services/copy/unsent-moves'
import { getPersonalVault } from '#services/vaults/personal-vault'
import type { WholeItem } from '#store/items'
import type { Store } from '#store/store'
import { withStoredSecrets } from './credentials.ts'

const REJECTED_EDITS = 'sync.rejectedEdits'
/** Nobody writes them by hand, but a new one may be the only one that opens a host. */
const ONLY_COPIES: readonly EntityType[] = ['key', 'certificate']

/** The names of records that the person has edited, but may not edit any more. */
const RejectedEdits = z.object({
  vaultName: z.string(),
  names: z.array(z.string()),
  /** They go on as copies in the person's own vault. */
  areKept: z.boolean(),
})
export type RejectedEdits = z.infer<typeof RejectedEdits>

/**
 * Called before a team's vault discards the changes that wait to be sent. What the person has written goes on as a copy
 * in their own vault, unless the team keeps its items to itself. They are told in any case.
 */
export async function keepRejectedEdits(store: Store, vault: Vault, mayLeaveTeam: boolean): Promise<void> {
  // They were kept when the vault was hidden.
  if (vault.held === 'deleted') return
  const rows = await store.outbox.waiting([vault.id], Number.MAX_SAFE_INTEGER)
  // These return to where they came from.
  const moved = new Set((await waitingMoves(store, new Set([vault.id]))).map(([, to]) => to))
  const copies = new Map<string, Entity>()
  const lost: string[] = []
  for (const { itemId, op, type, baseRevision } of rows) {
    const whole = op === 'upsert' && !moved.has(itemId) ? await store.getWhole(itemId) : undefined
    if (!whole || isHistoryType(type) || type === 'session_log') continue
    // Only the device has noted something, such as the host's system.
    if (whole.base && isSameWriting(whole.entity, whole.base)) continue
    const isNew = baseRevision === 0
    const original = store.localIds.toOriginal(whole.entity)
    if (mayLeaveTeam && (isCopiedInConflict(whole.entity) || (isNew && ONLY_COPIES.includes(type))))
      copies.set(itemId, makeConflictCopy(await withOwnSecrets(store, whole, isNew), original))
    else lost.push(...namesOf([whole.entity]))
  }
  const { id: vaultId } = await getPersonalVault({ store })
  const newIds = new Map([...copies].map(([from, { id }]) => [from, id]))
  for (const copy of copies.values())
    if (!(await store.getItem(copy.id))) await store.putItem({ ...remap(copy, newIds, null), vaultId })
  const noted = [
    { names: namesOf([...copies.values()]), areKept: true },
    { names: lost, areKept: false },
  ].filter(({ names }) => names.length > 0)
  if (noted.length === 0) return
  const news = noted.map((edits) => ({ ...edits, vaultName: vault.name }))
  await store.meta.set(REJECTED_EDITS, [...(await read(store)), ...news])
}

/** What the person has not been told yet. */
export async function takeRejectedEdits(store: Store): Promise<RejectedEdits[]> {
  // Asked at every state of sync, and nearly always empty.
  if ((await read(store)).length === 0) return []
  return store.transaction(async (inner) => {
    const noted = await read(inner)
    await inner.meta.set(REJECTED_EDITS, null)
    return noted
  })
}

async function read({ meta }: Store): Promise<RejectedEdits[]> {
  return z
    .array(RejectedEdits)
    .catch([])
    .parse(await meta.peek(REJECTED_EDITS))
}

const namesOf = (records: readonly Entity[]): string[] => records.flatMap((record) => recordName(record) ?? [])

/** Without the passwords that others have entered: they stay in the team. */
async function withOwnSecrets(store: Store, { entity, base }: WholeItem, isNew: boolean): Promise<Entity> {
  return mapSecrets(await withStoredSecrets(store, entity), secretFieldsOf(entity.type), (value, secret) => {
    if (isNew || (base && value !== secretIn(base, secret))) return value
    return entity.type === 'identity' ? null : undefined
  })
}
