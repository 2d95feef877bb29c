import type { SyncReport } from '#core-model/account/sync-records'
import type { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import type { SyncPushResult } from '#contract/api/sync'
import type { Store } from '#store/store'
import { serverDetails, toVelmarchError } from '../client/errors.ts'
import { type Batch, forgetPushInFlight, nextBatch, pushInFlight } from './batch.ts'
import type { EngineContext } from './context.ts'
import { settleDeletions } from './held.ts'
import { itemWrite } from './item-write.ts'
import { idList } from './quarantine.ts'
import { addError } from './report.ts'
import { readAnswers, settleAnswers } from './settle.ts'

const logger = createLogger('core-sync')

const MAX_ROUNDS = 4

/** Whether there is more to push than one run takes. */
export async function push(context: EngineContext, report: SyncReport): Promise<boolean> {
  let hasMore = true
  for (let round = 0; hasMore && round < MAX_ROUNDS; round++) hasMore = await pushOnce(context, report)
  await settleDeletions(context, report)
  return hasMore
}

/**
 * Before anything is pulled: what the server took without our knowing would pass for a change that still waits, and
 * what others made of it meanwhile would be passed over.
 */
export async function resumePush(context: EngineContext, report: SyncReport): Promise<void> {
  if (await pushInFlight(context.store)) await pushOnce(context, report)
}

/** Pushes one batch. Gives whether another one is due. */
async function pushOnce(context: EngineContext, report: SyncReport): Promise<boolean> {
  const vaults = await context.syncedVaults()
  const writable = await writableVaults(context, vaults, report)
  let hasNewKeys = false
  for (;;) {
    const batch = await nextBatch(context, writable, report)
    if (!batch) return false
    const body = { idempotencyKey: batch.key, changes: batch.changes }
    const answer = await context.api['sync.push']({ body }).catch(toVelmarchError)
    if ('results' in answer) return finish(context, vaults, batch, answer.results, report)

    if (answer.code !== 'STALE_KEY_VERSION') await giveWay(context, writable, batch, answer, report)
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

/** Those that this device can write to now. What waits for the others stays, and keeps nothing else waiting. */
async function writableVaults(
  { store, session, write }: EngineContext,
  vaults: ReadonlyMap<string, Vault>,
  report: SyncReport,
): Promise<Map<string, Vault>> {
  const writable = new Map<string, Vault>()
  for (const [id, vault] of vaults) {
    if (session.closedVaults.has(id) || (await store.outbox.count([id])) === 0) continue
    if (vault.permission === 'view') await write((inner) => revertVault(inner, id))
    else if (await session.latest(id)) writable.set(id, vault)
    else addError(report, 'NO_VAULT_KEY')
  }
  return writable
}

/** The server refuses some vaults of the batch: the others go without them. Any other refusal ends the run. */
async function giveWay(
  { write }: EngineContext,
  writable: Map<string, Vault>,
  { changes }: Batch,
  refusal: VelmarchError,
  report: SyncReport,
): Promise<void> {
  const { code } = refusal
  const inBatch = new Set(changes.map(({ vaultId }) => vaultId))
  const named = idList(Object(serverDetails(refusal)).vaultIds).filter((id) => inBatch.has(id))
  const isForbidden = code === 'FORBIDDEN'
  if (named.length === 0 && !isForbidden) throw refusal
  addError(report, code)
  const [first, ...others] = named.length > 0 ? named : inBatch
  if (named.length === 0 && others.length > 0) {
    // It can be any of them: one goes alone, and either it is taken or it is the one.
    for (const id of writable.keys()) if (id !== first) writable.delete(id)
    return
  }
  for (const id of [first!, ...others]) {
    // The person's own vault waits: nobody else decides who writes to it.
    if (isForbidden && writable.get(id)?.kind === 'team') await write((store) => revertVault(store, id))
    writable.delete(id)
  }
}

/** What may only be read here takes back its server's versions: the next pull reads it from its beginning. */
async function revertVault(store: Store, vaultId: string): Promise<void> {
  logger.warn('push rejected: vault is read-only', { vaultId, code: 'FORBIDDEN' })
  const rows = await store.outbox.waiting([vaultId], Number.MAX_SAFE_INTEGER)
  await store.outbox.ackVault(vaultId)
  const added = rows.filter(({ op, baseRevision }) => op === 'upsert' && baseRevision === 0)
  await store.deleteItems(added.map(({ itemId }) => ({ id: itemId, options: { fromSync: { revision: 0 } } })))
  await store.cursors.set(vaultId, '0')
}

async function finish(
  context: EngineContext,
  vaults: ReadonlyMap<string, Vault>,
  { sent, isCut }: Batch,
  results: readonly SyncPushResult[],
  report: SyncReport,
): Promise<boolean> {
  const answers = await readAnswers(context, results)
  return context.write(async (store) => {
    const write = itemWrite(context, store)
    const { settled, hasQueued } = await settleAnswers(write, vaults, sent, answers, report)
    await write.marks.save()
    await forgetPushInFlight(store)
    // The server leaves out what would make its answer too long.
    return settled > 0 && (hasQueued || isCut || results.length < sent.size)
  })
}

async function failAll(store: Store, { sent }: Batch, code: string): Promise<void> {
  for (const { seq } of (await store.outbox.find([...sent.keys()])).values()) await store.outbox.fail(seq, code)
}
