import type { SyncReport } from '#core-model/account/sync-records'
import type { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import { isHistoryType } from '#core-model/records/history'
import { isEditable } from '#core-model/records/rights'
import type { SyncPushResult } from '#contract/api/sync'
import { takeBackMoves } from '#services/copy/unsent-moves'
import type { Store } from '#store/store'
import { serverDetails, toVelmarchError } from '../client/errors.ts'
import { type Batch, forgetPushInFlight, HOSTS_REFUSED, INVALID, nextBatch, pushInFlight } from './batch.ts'
import type { EngineContext } from './context.ts'
import { settleDeletions } from './held.ts'
import { itemWrite } from './item-write.ts'
import { idList } from './quarantine.ts'
import { keepRejectedEdits } from './rejected-edits.ts'
import { keepHostsBack, retryHosts } from './refused.ts'
import { addError } from './report.ts'
import { readAnswers, settleAnswers } from './settle.ts'

const logger = createLogger('core-sync')

const MAX_ROUNDS = 4

/** Returns whether more changes are waiting than one run sends. */
export async function push(context: EngineContext, report: SyncReport): Promise<boolean> {
  await retryHosts(context)
  let hasMore = true
  for (let round = 0; hasMore && round < MAX_ROUNDS; round++) hasMore = await pushOnce(context, report)
  await settleDeletions(context, report)
  return hasMore
}

/**
 * Repeats an interrupted push before anything is pulled. Otherwise a change that the server has already stored would
 * count as waiting, and the pull would skip later changes of the same item.
 */
export async function resumePush(context: EngineContext, report: SyncReport): Promise<void> {
  if (await pushInFlight(context.store)) await pushOnce(context, report)
}

/** Pushes one batch. Returns whether another one should follow. */
async function pushOnce(context: EngineContext, report: SyncReport): Promise<boolean> {
  const vaults = await context.syncedVaults()
  const writable = await writableVaults(context, vaults, report)
  let hasNewKeys = false
  let limit = context.pushBatch
  const refused = new Set<string>()
  for (;;) {
    const batch = await nextBatch({ ...context, pushBatch: limit }, writable, report)
    if (!batch) return false
    const body = { idempotencyKey: batch.key, changes: batch.changes }
    const answer = await context.api['sync.push']({ body }).catch(toVelmarchError)
    if ('results' in answer) return finish(context, vaults, batch, answer.results, report)

    if (answer.code === INVALID) {
      // An older server may not know the type of a single change, which must not stop the others.
      const [first = '', ...others] = batch.sent.keys()
      if (refused.has(first)) return false
      await context.write(async (store) => {
        if (others.length === 0) await failAll(store, batch, INVALID)
        await forgetPushInFlight(store)
      })
      limit = others.length === 0 ? context.pushBatch : Math.ceil(batch.sent.size / 2)
      if (others.length === 0) {
        refused.add(first)
        addError(report, INVALID)
      }
    } else if (answer.code !== 'STALE_KEY_VERSION')
      await continueWithoutRefused(context, writable, batch, answer, report)
    else if (hasNewKeys) {
      await context.write((store) => failAll(store, batch, answer.code))
      addError(report, answer.code)
      return false
    } else {
      await context.refreshVaults(report)
      hasNewKeys = true
    }
  }
}

/** The vaults that this device can write to now. Changes of other vaults wait, without blocking these. */
async function writableVaults(
  context: EngineContext,
  vaults: ReadonlyMap<string, Vault>,
  report: SyncReport,
): Promise<Map<string, Vault>> {
  const { store, session } = context
  const writable = new Map<string, Vault>()
  for (const [id, vault] of vaults) {
    if (session.closedVaults.has(id) || (await store.outbox.count([id])) === 0) continue
    if (!isEditable(vault)) await revertVault(context, vault)
    else if (await session.latest(id)) writable.set(id, vault)
    else addError(report, 'NO_VAULT_KEY')
  }
  return writable
}

/** If the server refuses some vaults of the batch, continues without them. Any other error ends the run. */
async function continueWithoutRefused(
  context: EngineContext,
  writable: Map<string, Vault>,
  batch: Batch,
  refusal: VelmarchError,
  report: SyncReport,
): Promise<void> {
  const { code } = refusal
  if (code === HOSTS_REFUSED && (await keepHostsBack(context, batch, refusal))) return addError(report, code)
  const inBatch = new Set(batch.changes.map(({ vaultId }) => vaultId))
  const named = idList(Object(serverDetails(refusal)).vaultIds).filter((id) => inBatch.has(id))
  const isForbidden = code === 'FORBIDDEN'
  if (named.length === 0 && !isForbidden) throw refusal
  addError(report, code)
  const [first, ...others] = named.length > 0 ? named : inBatch
  if (named.length === 0 && others.length > 0) {
    // The server did not say which vault it refuses. The next push has only this one, to find out.
    for (const id of writable.keys()) if (id !== first) writable.delete(id)
    return
  }
  for (const id of [first!, ...others]) {
    // Changes in the person's own vault wait instead, because nobody else decides who may write to it.
    const vault = writable.get(id)
    if (isForbidden && vault?.kind === 'team') await revertVault(context, vault)
    writable.delete(id)
  }
}

/** Discards the local changes of a read-only vault, and reads it from the beginning. */
async function revertVault({ write, guard, mayCopyOut }: EngineContext, vault: Vault): Promise<void> {
  const { id: vaultId, teamId } = vault
  logger.warn('push rejected: vault is read-only', { vaultId, code: 'FORBIDDEN' })
  await guard?.snapshot('sync-delete')
  await write(async (store) => {
    if (teamId !== null) await keepRejectedEdits(store, vault, mayCopyOut(teamId))
    const rows = await store.outbox.waiting([vaultId], Number.MAX_SAFE_INTEGER)
    await store.outbox.ackVault(vaultId)
    const added = rows.filter(({ op, baseRevision }) => op === 'upsert' && baseRevision === 0)
    await takeBackMoves(store, new Set(added.map(({ itemId }) => itemId)))
    await store.deleteItems(added.map(({ itemId }) => ({ id: itemId, options: { fromSync: { revision: 0 } } })))
    await store.cursors.set(vaultId, '0')
  })
}

async function finish(
  context: EngineContext,
  vaults: ReadonlyMap<string, Vault>,
  { changes, sent, isCut }: Batch,
  results: readonly SyncPushResult[],
  report: SyncReport,
): Promise<boolean> {
  if (changes.some(({ type, deleted }) => isHistoryType(type) && !deleted))
    context.session.historySentAt = context.clock()
  context.session.unanswered = new Map()
  const answers = await readAnswers(context, results)
  return context.write(async (store) => {
    const write = itemWrite(context, store)
    const { settled, hasQueued } = await settleAnswers(write, vaults, sent, answers, report)
    await write.marks.save()
    await forgetPushInFlight(store)
    // The server omits results that would make its response too long.
    return settled > 0 && (hasQueued || isCut || results.length < sent.size)
  })
}

async function failAll(store: Store, { sent }: Batch, code: string): Promise<void> {
  for (const { seq } of (await store.outbox.find([...sent.keys()])).values()) await store.outbox.fail(seq, code)
}
