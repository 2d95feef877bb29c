import { z } from 'zod'
import type { SyncReport } from '#core-model/account/sync-records'
import { MINUTE_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import type { Vault } from '#core-model/records/entities'
import { recordName } from '#core-model/records/record-name'
import { HISTORY_TYPES, isHistoryType } from '#core-model/records/history'
import { ITEM_DATA_MAX, type SyncPushChange } from '#contract/api/sync'
import { waitingMoves } from '#services/copy/unsent-moves'
import { CREDENTIAL_TYPES } from '#services/credentials/credential-policy'
import type { OutboxEntry } from '#store/side-tables'
import type { Store } from '#store/store'
import type { EngineContext } from './context.ts'
import {
  CREDENTIALS_WITHHELD,
  isConfigured,
  isLocalOnlyByPolicy,
  keptLogin,
  passwordsSeen,
  saveStrippedSecrets,
  stripCredentials,
  type Stripped,
  withSharedLogin,
} from './credentials.ts'
import { keepUnanswered, Marks } from './marks.ts'
import { addError } from './report.ts'
import type { SentChange } from './settle.ts'
import { type Deletion, loginOf, nextDeletion } from './versions.ts'
import { encodeItem, encodeReplacement, type ServedItem } from './wire.ts'

export const LOGS_WITHHELD = 'sync.logsWithheld'
const IN_FLIGHT = 'sync.inflightPush'
/** The server does not accept a change in this form. */
export const INVALID = 'VALIDATION'
/** The team reserves adding hosts for those who sign its changes. */
export const HOSTS_REFUSED = 'TEAM_POLICY_HOSTS'
/**
 * The maximum length of encrypted data: half of what the server accepts, since 500 changes could be as long as 175 MB.
 */
const BATCH_MAX_LENGTH = 8 * 1024 * 1024
/** A repeated push must contain all of its items again, which may have grown since. */
const SENT_AGAIN_MAX_LENGTH = 15 * 1024 * 1024
/**
 * Every typed command changes the history. A command that is repeated meanwhile is sent once, and a team of hundreds
 * sends one small batch a second. Deletions do not wait: a person may have removed a command with a password in it.
 */
const HISTORY_EVERY_MS = 10 * MINUTE_MS

/**
 * A push without a response so far. It is repeated with the same key until there is one, so that the server can tell
 * what it has stored already. The keys of its outbox rows show which items were edited since.
 */
const PushInFlight = z.object({
  key: z.string(),
  /** `at` and `seq` identify the version that was sent first. */
  rows: z.array(
    z.object({ itemId: z.string(), idemKey: z.string(), at: z.number().optional(), seq: z.number().optional() }),
  ),
})
type PushInFlight = z.infer<typeof PushInFlight>
type SentRow = PushInFlight['rows'][number]

export interface Batch {
  key: string
  changes: SyncPushChange[]
  sent: Map<string, SentChange>
  /** More changes are waiting than fit into one push. */
  isCut: boolean
}

export async function pushInFlight(store: Store): Promise<PushInFlight | undefined> {
  return PushInFlight.safeParse(await store.meta.get(IN_FLIGHT)).data
}

/** Called when the response has arrived. */
export const forgetPushInFlight = (store: Store) => store.meta.set(IN_FLIGHT, null)

/** Called when this device leaves the account or the folder, which may have stored the changes. */
export async function leavePushInFlight(store: Store): Promise<void> {
  const rows = (await pushInFlight(store))?.rows ?? []
  const versions = rows.flatMap(({ itemId, at, seq }) =>
    at === undefined || seq === undefined ? [] : [[itemId, { updatedAt: at, seq }] as const],
  )
  await keepUnanswered(store, Object.fromEntries(versions))
  await forgetPushInFlight(store)
}

/** Encrypts the waiting changes of these vaults, and records the batch as in flight before it is sent. */
export async function nextBatch(
  context: EngineContext,
  writable: ReadonlyMap<string, Vault>,
  report: SyncReport,
): Promise<Batch | undefined> {
  const { store, pushBatch } = context
  const inFlight = await pushInFlight(store)
  let held: ReadonlySet<string> = new Set()
  for (;;) {
    const found = inFlight ? await store.outbox.find(inFlight.rows.map(({ itemId }) => itemId)) : undefined
    const sentBefore = [...(found?.values() ?? [])].filter(
      ({ vaultId, itemId }) => writable.has(vaultId) && !held.has(itemId),
    )
    const isSentAgain = sentBefore.length > 0
    const rows = isSentAgain
      ? sentBefore
      : apartFromInvalid(
          await store.outbox.waiting([...writable.keys()], pushBatch, {
            errors: [HOSTS_REFUSED],
            types: isHistoryDue(context) ? [] : HISTORY_TYPES,
            ids: [...held],
          }),
        )
    if (rows.length === 0) return undefined

    const first = new Map(isSentAgain ? inFlight?.rows.map((row) => [row.itemId, row]) : [])
    await noteDeletedSince(context, rows, first)
    const maxLength = isSentAgain ? SENT_AGAIN_MAX_LENGTH : BATCH_MAX_LENGTH
    const prepared = await prepareAll(context, rows, writable, maxLength, first)
    const going = prepared.filter((one) => 'change' in one)
    if (held.size === 0) {
      held = await earlyDeletions(context, going)
      if (held.size > 0) continue
    }
    const push: PushInFlight = {
      key: (isSentAgain && inFlight?.key) || newId(),
      rows: going.map(
        ({ row: { itemId, idemKey }, payload }) =>
          first.get(itemId) ?? { itemId, idemKey, at: payload?.entity.updatedAt, seq: payload?.entity.seq },
      ),
    }
    if (!isSentAgain)
      context.session.unanswered = new Map(going.map(({ row, payload }) => [row.itemId, payload?.entity]))
    await context.write(async (inner) => {
      for (const one of prepared) await recordUnsent(inner, one, report)
      if (going.length > 0) await inner.meta.set(IN_FLIGHT, push)
    })
    if (going.length > 0)
      return {
        key: push.key,
        changes: going.map(({ change }) => change),
        sent: new Map(
          going.map(({ payload, deletion, isWithdrawal, row: { vaultId } }, at) => [
            push.rows[at]!.itemId,
            {
              ...push.rows[at]!,
              vaultId,
              payload,
              deletion,
              isWithdrawal,
              first: context.session.unanswered.get(push.rows[at]!.itemId),
            },
          ]),
        ),
        isCut: !isSentAgain && (rows.length === pushBatch || prepared.length < rows.length || held.size > 0),
      }
    // Rows that cannot be sent stay in the queue. If there were others, they have left it, and more may follow.
    if (prepared.every((one) => 'failure' in one)) return undefined
  }
}

/**
 * Records that were deleted after they had been sent, and before an answer. Their deletion must name that version, which
 * others may have by now.
 */
async function noteDeletedSince(
  { write }: EngineContext,
  rows: readonly OutboxEntry[],
  first: ReadonlyMap<string, SentRow>,
): Promise<void> {
  const deleted = rows.flatMap(({ op, itemId: id, vaultId }) => (op === 'delete' ? { id, vaultId } : []))
  if (deleted.length === 0) return
  await write(async (inner) => {
    const marks = new Marks(inner)
    await marks.noteUnanswered(deleted)
    for (const item of deleted) {
      const { at: updatedAt = 0, seq } = first.get(item.id) ?? {}
      if (seq !== undefined) await marks.noteSent(item, { updatedAt, seq })
    }
    await marks.save()
  })
}

/**
 * If a record that was moved to another vault would be deleted there before the server has its copy, returns all that
 * have to wait: if the copy were refused, other devices would have neither.
 */
async function earlyDeletions(context: EngineContext, going: readonly { row: OutboxEntry }[]): Promise<Set<string>> {
  const ids = new Set(going.map(({ row }) => row.itemId))
  // A move of thousands stays noted, and must not slow down every push.
  if (!going.some(({ row }) => row.op === 'delete')) return new Set()
  const moves = await waitingMoves(context.store, new Set((await context.syncedVaults()).keys()))
  const isEarly = moves.some(([from, to]) => ids.has(from) && !ids.has(to))
  return new Set(isEarly ? moves.map(([from]) => from) : [])
}

/** Works for a clock that was set back, too. */
const isHistoryDue = ({ session, clock }: EngineContext): boolean =>
  Math.abs(clock() - session.historySentAt) >= HISTORY_EVERY_MS

/** A change that the server has refused is sent alone, after all others. */
function apartFromInvalid(rows: readonly OutboxEntry[]): readonly OutboxEntry[] {
  const valid = rows.filter(({ lastError }) => lastError !== INVALID)
  return valid.length > 0 ? valid : rows.slice(0, 1)
}

type Prepared = { row: OutboxEntry } & (
  | {
      change: SyncPushChange
      payload: ServedItem | null
      deletion?: Deletion | undefined
      isWithdrawal?: boolean
      secrets: Stripped['secrets']
      isWithheld: boolean
    }
  /**
   * The item must not leave the device. Unless that is forever, the name is stored as a flag, so that the item is sent
   * once a setting allows it.
   */
  | { staysFor: typeof CREDENTIALS_WITHHELD | typeof LOGS_WITHHELD | 'ever' }
  | { failure: string; tooLarge?: string }
  | { isGone: true }
)

async function prepareAll(
  context: EngineContext,
  rows: readonly OutboxEntry[],
  vaults: ReadonlyMap<string, Vault>,
  maxLength: number,
  first: ReadonlyMap<string, { idemKey: string }>,
): Promise<Prepared[]> {
  const marks = new Marks(context.store)
  const prepared: Prepared[] = []
  let length = 0
  for (const row of rows) {
    const changeId = first.get(row.itemId)?.idemKey ?? row.idemKey
    const one = await prepare(context, marks, row, vaults.get(row.vaultId)!, changeId)
    length += 'change' in one ? (one.change.data?.length ?? 0) : 0
    if (length > maxLength && prepared.length > 0) break
    prepared.push(one)
  }
  return prepared
}

async function prepare(
  context: EngineContext,
  marks: Marks,
  row: OutboxEntry,
  vault: Vault,
  changeId: string,
): Promise<Prepared> {
  const { store, session, crypto } = context
  const { itemId: id, type, op, vaultId } = row
  if (type === 'ca_issued') return op === 'delete' ? { row, isGone: true } : { row, staysFor: 'ever' }
  const key = await session.latest(vaultId)
  if (!key) return { row, failure: 'NO_VAULT_KEY' }
  const change = { id, vaultId, type, baseRevision: String(row.baseRevision), keyVersion: key.keyVersion }
  if (op === 'delete') {
    const deletion = nextDeletion(row, await marks.of({ id, vaultId }), await placeAfterMove(store, id))
    const data = deletion ? encodeReplacement(crypto, key, store.localIds, { id, type, vaultId }, deletion) : null
    return { row, change: { ...change, deleted: true, data }, payload: null, deletion, secrets: {}, isWithheld: false }
  }

  const item = await store.getItem(id)
  // Nobody should send again what another device has deleted.
  if (!item && (await marks.of({ id, vaultId }))?.deleted) return { row, isGone: true }
  if (row.baseRevision > 0 && CREDENTIAL_TYPES.has(type) && (!item || item.localOnly)) {
    const content = { withheld: true, isWanted: !item && context.syncCredentials() } as const
    const data = encodeReplacement(crypto, key, store.localIds, { id, type, vaultId }, content)
    return {
      row,
      change: { ...change, deleted: false, data },
      payload: null,
      isWithdrawal: true,
      secrets: {},
      isWithheld: false,
    }
  }
  if (!item) return { row, isGone: true }
  if (type === 'session_log' && item.revision === 0 && !context.syncLogs()) return { row, staysFor: LOGS_WITHHELD }
  const syncCredentials = context.syncCredentials()
  if (isLocalOnlyByPolicy(item, vault, syncCredentials))
    return { row, staysFor: isLocalOnlyByPolicy(item, vault, true) ? 'ever' : CREDENTIALS_WITHHELD }

  const whole = await store.getWhole(id)
  if (!whole) return { row, isGone: true }
  const { seq, past: versions } = await marks.next(item, changeId)
  // Which of two versions of a history entry survives does not matter, and popular commands have thousands.
  const past = isHistoryType(type) ? [] : versions
  // As on the server, a log stays that of whoever has sent it first, whoever comments on it.
  const updatedBy = (type === 'session_log' && whole.entity.updatedBy) || session.userId
  const entity = { ...whole.entity, seq, ...(updatedBy && { updatedBy }) }
  const keysOnly =
    vault.teamId !== null &&
    context.teamPolicy(vault.teamId).some((policy) => policy.key === 'hosts.keysOnly' && policy.value === true)
  const keepsLogin = !syncCredentials && vault.kind === 'personal' && isConfigured(entity)
  const kept = keepsLogin ? await keptLogin(store, entity) : undefined
  const mark = await marks.of(item)
  // Of a deleted item, the mark has the login that it had here.
  const knownLogin = (mark?.deleted ? undefined : mark?.login) ?? loginOf(whole.base)
  const shared = keepsLogin ? await withSharedLogin(store, entity, knownLogin) : entity
  const { isWithheld, secrets, ...stripped } = stripCredentials(shared, vault, { syncCredentials, keysOnly })
  const seen = keepsLogin ? (mark?.passwordsSeen ?? []) : passwordsSeen(mark, whole, seq)
  const origin = past && {
    past: [...past],
    ...(isWithheld && { withheld: true }),
    ...(vault.kind === 'personal' && isConfigured(entity) && { passwordsSeen: [...seen] }),
    ...(kept && { kept }),
  }
  const payload = { entity: stripped.entity, origin }
  const data = encodeItem(crypto, key, store.localIds, payload)
  if (data.length > ITEM_DATA_MAX) return { row, failure: 'SYNC_ITEM_TOO_LARGE', tooLarge: recordName(item) ?? type }
  const hasSecrets = !syncCredentials && Object.values(secrets).some((text) => text !== null)
  return { row, change: { ...change, deleted: false, data }, payload, secrets, isWithheld: hasSecrets }
}

/** As other devices know it. */
async function placeAfterMove(store: Store, id: string): Promise<Pick<Deletion, 'movedTo' | 'movedToVaultId'>> {
  const movedTo = store.movedTo(id)
  const moved = movedTo === undefined ? undefined : await store.getItem(movedTo)
  return moved
    ? { movedTo: store.localIds.original(moved.vaultId, moved.id), movedToVaultId: moved.vaultId }
    : { movedTo }
}

async function recordUnsent(store: Store, one: Prepared, report: SyncReport): Promise<void> {
  const { row } = one
  if ('change' in one) {
    await saveStrippedSecrets(store, row.itemId, one.secrets)
    if (one.isWithheld) await store.meta.set(CREDENTIALS_WITHHELD, true)
  } else if ('failure' in one) {
    await store.outbox.fail(row.seq, one.failure)
    addError(report, one.failure)
    report.tooLarge ??= one.tooLarge
  } else if ('isGone' in one) {
    // Acknowledged only if the row is unchanged: the item may just have been deleted, and its deletion uses the same
    // row.
    const now = (await store.outbox.find([row.itemId])).get(row.itemId)
    if (now?.idemKey === row.idemKey) await store.outbox.ack([row.seq])
  } else {
    const item = await store.getItem(row.itemId)
    if (item) await store.putItem(item, { localOnly: true })
    await store.outbox.ack([row.seq])
    if (one.staysFor !== 'ever') await store.meta.set(one.staysFor, true)
  }
}
