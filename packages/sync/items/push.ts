import { z } from 'zod'
import type { SyncReport } from '#core-model/account/sync-records'
import { toB64U } from '#core-model/bytes'
import { createLogger } from '#core-model/logger'
import { newId } from '#core-model/ids'
import type { VelmarchError } from '#core-model/errors'
import type { Entity, Vault } from '#core-model/records/entities'
import { ITEM_DATA_MAX, type SyncPushChange, type SyncPushResult } from '#contract/api/sync'
import { sealItem } from '#crypto/envelope'
import type { OutboxEntry } from '#store/side-tables'
import type { Store } from '#store/store'
import { serverDetails, toVelmarchError } from '../client/errors.ts'
import type { EngineContext } from './context.ts'
import {
  CREDENTIALS_WITHHELD,
  isLocalOnlyByPolicy,
  saveStrippedSecrets,
  stripCredentials,
  type Stripped,
} from './credentials.ts'
import { Marks, nextSeq } from './marks.ts'
import { itemWrite } from './item-write.ts'
import { idList } from './quarantine.ts'
import { addError } from './report.ts'
import { readAnswers, type SentChange, settleAnswers } from './settle.ts'

const logger = createLogger('core-sync')

export const LOGS_WITHHELD = 'sync.logsWithheld'
const IN_FLIGHT = 'sync.inflightPush'
const MAX_ROUNDS = 4
/** Of sealed data: half of what the server takes, since 500 changes could come to 175 MB. */
const BATCH_MAX_LENGTH = 8 * 1024 * 1024
/** All of it has to go again, though its items may have grown since. */
const SENT_AGAIN_MAX_LENGTH = 15 * 1024 * 1024

/**
 * A push whose answer has not been seen. It goes again under the same key until it has, so that the server tells what
 * it took the first time; the keys of its rows tell which items were edited since.
 */
const PushInFlight = z.object({ key: z.string(), rows: z.array(z.object({ itemId: z.string(), idemKey: z.string() })) })
type PushInFlight = z.infer<typeof PushInFlight>

interface Batch {
  key: string
  changes: SyncPushChange[]
  sent: Map<string, SentChange>
  /** More is waiting than fits into one push. */
  isCut: boolean
}

/** Whether there is more to push than one run takes. */
export async function push(context: EngineContext, report: SyncReport): Promise<boolean> {
  for (let round = 0; round < MAX_ROUNDS; round++) if (!(await pushOnce(context, report))) return false
  return true
}

/**
 * Before anything is pulled: what the server took without our knowing would pass for a change that still waits, and
 * what others made of it meanwhile would be passed over.
 */
export async function resumePush(context: EngineContext, report: SyncReport): Promise<void> {
  if (await pushInFlight(context.store)) await pushOnce(context, report)
}

/** Pushes one batch. Gives whether another one is due. */
export async function pushOnce(context: EngineContext, report: SyncReport): Promise<boolean> {
  const vaults = await context.syncedVaults()
  const writable = await writableVaults(context, vaults, report)
  let hasNewKeys = false
  for (;;) {
    const batch = await nextBatch(context, writable, report)
    if (!batch) return false
    const body = { idempotencyKey: batch.key, changes: batch.changes }
    const answer = await context.api['sync.push']({ body }).catch(toVelmarchError)
    if ('results' in answer) return finish(context, vaults, batch, answer.results, report)

    const { code } = answer
    const inBatch = new Set(batch.changes.map(({ vaultId }) => vaultId))
    const named = refusedVaults(answer).filter((id) => inBatch.has(id))
    if (code === 'STALE_KEY_VERSION') {
      if (hasNewKeys) {
        await context.write((store) => failAll(store, batch, code))
        addError(report, code)
        return false
      }
      await context.refreshVaults(report)
      hasNewKeys = true
      continue
    }
    const refused = named.length > 0 ? named : code === 'FORBIDDEN' ? [...inBatch] : []
    if (refused.length === 0) throw answer
    addError(report, code)
    if (code === 'FORBIDDEN' && named.length === 0 && inBatch.size > 1) {
      // It can be any of them: one goes alone, and either it is taken or it is the one.
      for (const id of writable.keys()) if (id !== refused[0]) writable.delete(id)
      continue
    }
    if (code === 'FORBIDDEN') for (const id of refused) await context.write((store) => revertVault(store, id))
    for (const id of refused) writable.delete(id)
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

/** What may only be read here takes back its server's versions: the next pull reads it from its beginning. */
async function revertVault(store: Store, vaultId: string): Promise<void> {
  logger.warn('push rejected: vault is read-only', { vaultId, code: 'FORBIDDEN' })
  const rows = await store.outbox.waiting([vaultId], Number.MAX_SAFE_INTEGER)
  await store.outbox.ackVault(vaultId)
  const added = rows.filter(({ op, baseRevision }) => op === 'upsert' && baseRevision === 0)
  await store.deleteItems(added.map(({ itemId }) => ({ id: itemId, options: { fromSync: { revision: 0 } } })))
  await store.cursors.set(vaultId, '0')
}

async function nextBatch(
  context: EngineContext,
  writable: ReadonlyMap<string, Vault>,
  report: SyncReport,
): Promise<Batch | undefined> {
  const { store, pushBatch } = context
  const inFlight = await pushInFlight(store)
  for (;;) {
    const found = inFlight ? await store.outbox.find(inFlight.rows.map(({ itemId }) => itemId)) : undefined
    const sentBefore = [...(found?.values() ?? [])].filter(({ vaultId }) => writable.has(vaultId))
    const isSentAgain = sentBefore.length > 0
    const rows = isSentAgain ? sentBefore : await store.outbox.waiting([...writable.keys()], pushBatch)
    if (rows.length === 0) return undefined

    const prepared = await prepareAll(context, rows, writable, isSentAgain ? SENT_AGAIN_MAX_LENGTH : BATCH_MAX_LENGTH)
    const going = prepared.filter((one) => 'change' in one)
    const firstKeys = new Map(isSentAgain ? inFlight?.rows.map(({ itemId, idemKey }) => [itemId, idemKey]) : [])
    const keyOf = (row: OutboxEntry) => firstKeys.get(row.itemId) ?? row.idemKey
    const push: PushInFlight = {
      key: (isSentAgain && inFlight?.key) || newId(),
      rows: going.map(({ row }) => ({ itemId: row.itemId, idemKey: keyOf(row) })),
    }
    await context.write(async (inner) => {
      for (const one of prepared) await keepBack(inner, one, report)
      if (going.length > 0) await inner.meta.set(IN_FLIGHT, push)
    })
    if (going.length > 0)
      return {
        key: push.key,
        changes: going.map(({ change }) => change),
        sent: new Map(going.map(({ row, payload }) => [row.itemId, { idemKey: keyOf(row), payload }])),
        isCut: !isSentAgain && (rows.length === pushBatch || prepared.length < rows.length),
      }
    // Rows that cannot go stay in the queue; all others have left it, and more may follow.
    if (prepared.every((one) => 'failure' in one)) return undefined
  }
}

type Prepared = { row: OutboxEntry } & (
  | { change: SyncPushChange; payload: Entity | null; secrets: Stripped['secrets']; isWithheld: boolean }
  /** The item is not to leave the device; the mark tells later that it waits for a setting. */
  | { staysFor: typeof CREDENTIALS_WITHHELD | typeof LOGS_WITHHELD | 'ever' }
  | { failure: string }
  | { isGone: true }
)

async function prepareAll(
  context: EngineContext,
  rows: readonly OutboxEntry[],
  vaults: ReadonlyMap<string, Vault>,
  maxLength: number,
): Promise<Prepared[]> {
  const marks = new Marks(context.store)
  const prepared: Prepared[] = []
  let length = 0
  for (const row of rows) {
    const one = await prepare(context, marks, row, vaults.get(row.vaultId)!)
    length += 'change' in one ? (one.change.data?.length ?? 0) : 0
    if (length > maxLength && prepared.length > 0) break
    prepared.push(one)
  }
  return prepared
}

async function prepare(context: EngineContext, marks: Marks, row: OutboxEntry, vault: Vault): Promise<Prepared> {
  const { store, session, crypto } = context
  const { itemId: id, type, op, vaultId } = row
  if (type === 'ca_issued') return op === 'delete' ? { row, isGone: true } : { row, staysFor: 'ever' }
  const key = await session.latest(vaultId)
  if (!key) return { row, failure: 'NO_VAULT_KEY' }
  const change = { id, vaultId, type, baseRevision: String(row.baseRevision), keyVersion: key.keyVersion }
  if (op === 'delete')
    return { row, change: { ...change, deleted: true, data: null }, payload: null, secrets: {}, isWithheld: false }

  const item = await store.getItem(id)
  if (!item) return { row, isGone: true }
  if (type === 'session_log' && item.revision === 0 && !context.syncLogs()) return { row, staysFor: LOGS_WITHHELD }
  const syncCredentials = context.syncCredentials()
  if (isLocalOnlyByPolicy(item, vault, syncCredentials))
    return { row, staysFor: isLocalOnlyByPolicy(item, vault, true) ? 'ever' : CREDENTIALS_WITHHELD }

  const { revision: _revision, dirty: _dirty, localOnly: _localOnly, ...entity } = item
  entity.seq = nextSeq(item, await marks.of(id))
  if (session.userId) entity.updatedBy = session.userId
  const keysOnly =
    vault.teamId !== null &&
    context.teamPolicy(vault.teamId).some((policy) => policy.key === 'hosts.keysOnly' && policy.value === true)
  const stripped = stripCredentials(entity, vault, { syncCredentials, keysOnly })
  const data = toB64U(sealItem(crypto, key.key, key.keyVersion, { id, type, vaultId }, stripped.entity))
  if (data.length > ITEM_DATA_MAX) return { row, failure: 'SYNC_ITEM_TOO_LARGE' }
  const { entity: payload, secrets } = stripped
  const isWithheld = !syncCredentials && Object.values(secrets).some((text) => text !== null)
  return { row, change: { ...change, deleted: false, data }, payload, secrets, isWithheld }
}

async function keepBack(store: Store, one: Prepared, report: SyncReport): Promise<void> {
  const { row } = one
  if ('change' in one) {
    await saveStrippedSecrets(store, row.itemId, one.secrets)
    if (one.isWithheld) await store.meta.set(CREDENTIALS_WITHHELD, true)
  } else if ('failure' in one) {
    await store.outbox.fail(row.seq, one.failure)
    addError(report, one.failure)
  } else if ('isGone' in one) await store.outbox.ack([row.seq])
  else {
    const item = await store.getItem(row.itemId)
    if (item) await store.putItem(item, { localOnly: true })
    if (one.staysFor !== 'ever') await store.meta.set(one.staysFor, true)
  }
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
    await store.meta.set(IN_FLIGHT, null)
    // The server leaves out what would make its answer too long.
    return settled > 0 && (hasQueued || isCut || results.length < sent.size)
  })
}

async function pushInFlight(store: Store): Promise<PushInFlight | undefined> {
  return PushInFlight.safeParse(await store.meta.get(IN_FLIGHT)).data
}

async function failAll(store: Store, { sent }: Batch, code: string): Promise<void> {
  for (const { seq } of (await store.outbox.find([...sent.keys()])).values()) await store.outbox.fail(seq, code)
}

function refusedVaults(refusal: VelmarchError): string[] {
  const { vaultIds } = Object(serverDetails(refusal))
  return idList(vaultIds)
}
