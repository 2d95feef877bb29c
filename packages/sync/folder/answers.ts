import type { SyncReport } from '#core-model/account/sync-records'
import { internalError } from '#core-model/errors'
import { MINUTE_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import type { Entity } from '#core-model/records/entities'
import {
  type ItemWire,
  PULL_LIMIT,
  type SyncPullBody,
  type SyncPullResponse,
  type SyncPushBody,
  type SyncPushChange,
  type SyncPushResult,
} from '#contract/api/sync'
import type { Store } from '#store/store'
import { yieldIfOverdue } from '#store/time-slice'
import type { EngineContext } from '../items/context.ts'
import { itemWrite, queueOn } from '../items/item-write.ts'
import { localWire } from '../items/original-ids.ts'
import { readAnswers, type SentChange, settleAnswers } from '../items/settle.ts'
import { isBasedOn } from '../items/versions.ts'
import { decodeWire, openServed, versionOf } from '../items/wire.ts'
import { FOLDER_KEY_VERSION } from './data-file.ts'
import { descendsFrom, type FolderRecord } from './records.ts'
import type { SharedFolder } from './shared-folder.ts'
import { type KnownVersion, KnownVersions, saveState } from './state.ts'
import { type FolderView, STEPS_PER_MS } from './view.ts'

const logger = createLogger('core-sync')

const FROM_THE_BEGINNING = '0'
/** An incomplete file that is older than this will hardly be completed, and must not lock a device out forever. */
const STILL_WRITING_MS = 3_600_000
/** Sync programs delete and rename files before their replacement arrives, which must not make every device write. */
const MISSING_MS = 5 * MINUTE_MS

/**
 * Implements the server's side of item sync with a shared folder: a pull reads the folder, and a push adds a file to
 * it.
 */
export class FolderAnswers {
  readonly #folder: SharedFolder
  readonly #known: KnownVersions
  /** The versions in the latest response to a pull, until this device has stored them. */
  #delivering: { cursor: string; versions: Map<string, KnownVersion> } | undefined

  constructor(folder: SharedFolder, store: Store) {
    this.#folder = folder
    this.#known = new KnownVersions(store)
  }

  /**
   * Queues what the folder had and has lost: a file was deleted, or the folder was restored from a backup. Others may
   * hold newer versions, and then send those.
   */
  async queueLost(context: EngineContext): Promise<void> {
    const { state, clock } = this.#folder
    const { heads, files } = await this.#folder.read()
    const hasKeyFile = await this.#folder.rememberKeyFile()
    const missing = await this.#known.idsOf((itemId, { h }) => (heads.get(itemId)?.h ?? -1) < h)
    const lost = missing.map((itemId) => context.store.localIds.local(state.vaultId, itemId))
    if (hasKeyFile && lost.length === 0) {
      state.missingSince = null
      return
    }
    state.missingSince ??= clock()
    // A stored time may be from a clock that was ahead.
    if (Math.abs(clock() - state.missingSince) < MISSING_MS) {
      if (hasKeyFile || files.length > 0) return
      // Probably the place where its drive is mounted. What is written there would be lost from sight.
      throw internalError('FOLDER_UNAVAILABLE', 'The folder is empty')
    }
    if (!hasKeyFile) await this.#folder.restoreKeyFile()
    state.missingSince = null
    if (lost.length === 0) return
    logger.warn('the folder has lost items, which are sent again', { count: lost.length })
    await context.write(async (store) => {
      const items = []
      for (const id of lost) {
        const item = await store.getItem(id)
        if (item?.vaultId === state.vaultId && !item.dirty && !item.localOnly) items.push(item)
      }
      await queueOn(store, items)
      await store.outbox.deleteAgain(lost)
    })
  }

  async pull(context: EngineContext, { cursors, limit }: SyncPullBody, report: SyncReport): Promise<SyncPullResponse> {
    const { vaultId } = this.#folder.state
    const view = await this.#folder.read()
    let cursor = cursors[vaultId] ?? FROM_THE_BEGINNING
    const isWhole = cursor === FROM_THE_BEGINNING
    if (isWhole) {
      if (this.#isStillWritten(view)) throw internalError('FOLDER_BUSY', 'The folder tool is still writing files')
      await context.write((store) => this.#known.clear(store))
    }

    const news: FolderRecord[] = []
    const versions = new Map<string, KnownVersion>()
    let hasMore = false
    for (const head of view.heads.values()) {
      await yieldIfOverdue()
      const known = await this.#known.of(head.i)
      if (known && head.h <= known.h) continue
      // A deletion is only sent if this device ever had the item.
      const isSent = known || !head.d
      if (isSent && news.length === (limit ?? PULL_LIMIT)) {
        hasMore = true
        break
      }
      if (isSent) news.push(head)
      versions.set(head.i, { h: head.h })
    }
    const settled = await this.#settleLostWrites(context, news, report)
    if (isWhole || versions.size > 0) cursor = newId()
    this.#delivering = { cursor, versions }
    const items = news.filter(({ i }) => !settled.has(i)).map((head) => this.#wire(head))
    return { items, cursors: { [vaultId]: cursor }, hasMore }
  }

  /**
   * Called in each transaction of a pull. Saves the delivered versions in the same transaction as the cursor, so that
   * after an interruption they are delivered again.
   */
  async noteDelivered(store: Store): Promise<void> {
    const delivering = this.#delivering
    if (!delivering || (await store.cursors.get(this.#folder.state.vaultId)) !== delivering.cursor) return
    this.#delivering = undefined
    await this.#known.set(store, delivering.versions)
  }

  async push(
    context: EngineContext,
    { idempotencyKey, changes }: SyncPushBody,
  ): Promise<{ results: SyncPushResult[] }> {
    const folder = this.#folder
    const { state } = folder
    const view = await folder.read()
    const before = state.push?.key === idempotencyKey ? state.push.records : {}
    const results: SyncPushResult[] = []
    const versions = new Map<string, KnownVersion>()
    const made: FolderRecord[] = []
    const values = folder.takeValues(changes.length)
    for (const [at, change] of changes.entries()) {
      const { id, baseRevision } = change
      const head = view.heads.get(id)
      const sentBefore = view.records.get(before[id] ?? '')
      const isTaken = head && sentBefore && descendsFrom(head, sentBefore)
      // An older version than the one that was changed is no conflict: the file with the newer version is only missing
      // for the moment.
      if (!isTaken && head && head.h > Number(baseRevision)) {
        results.push({ id, status: 'conflict', revision: String(head.h), server: this.#wire(head) })
        // Set even if a later version was delivered before. Its file is missing, and it has to be delivered again.
        versions.set(id, { h: head.h })
        continue
      }
      const record = isTaken ? sentBefore : this.#record(change, head, values[at]!)
      versions.set(id, { h: record.h, isOwn: true })
      if (!isTaken) made.push(record)
      results.push({ id, status: 'ok', revision: String(record.h) })
    }

    if (made.length > 0) {
      // Saved before the file is written: if this run is interrupted, the records can still be recognized as our own.
      state.push = {
        key: idempotencyKey,
        records: { ...before, ...Object.fromEntries(made.map(({ i, r }) => [i, r])) },
      }
      await context.write((store) => saveState(store, state))
      await folder.write('log', made, { seq: state.nextSeq })
      state.nextSeq++
      state.looseSegments++
    }
    await context.write(async (store) => {
      await this.#known.set(store, versions)
      await saveState(store, state)
    })
    return { results }
  }

  /**
   * Two devices changed an item before either had seen the other's file, and the other device's version won. The change
   * of this device is then treated as a conflict, as if it had come second. Returns the ids of these items.
   */
  async #settleLostWrites(
    context: EngineContext,
    news: readonly FolderRecord[],
    report: SyncReport,
  ): Promise<ReadonlySet<string>> {
    const { store } = context
    const { deviceId, vaultId } = this.#folder.state
    const localId = ({ i }: FolderRecord) => store.localIds.local(vaultId, i)
    const waiting = await store.outbox.find(news.map(localId))
    const lost = new Map<string, SentChange>()
    const results: SyncPushResult[] = []
    const settled = new Set<string>()
    for (const head of news) {
      const { i: itemId, t: type, h, v: seen } = head
      const id = localId(head)
      const known = await this.#known.of(itemId)
      // If the item was edited again, the conflict is resolved when that edit is pushed.
      if (!known?.isOwn || (seen[deviceId] ?? 0) >= known.h || waiting.has(id)) continue
      const item = await store.getItem(id)
      // Already resolved by an earlier run that was interrupted.
      if (item && item.revision !== known.h) continue
      logger.info('folder sync: a write of this device lost to a concurrent one', { itemId: id, type })
      const base = await this.#commonVersion(context, head, known.h)
      lost.set(id, { vaultId, idemKey: '', payload: item ? { entity: item } : null, base })
      const server = { ...this.#wire(head), id }
      results.push({ id, status: 'conflict', revision: String(h), server })
      settled.add(itemId)
    }
    if (lost.size === 0) return settled
    const answers = await readAnswers(context, results)
    const vaults = await context.syncedVaults()
    await context.write(async (inner) => {
      const write = itemWrite(context, inner)
      await settleAnswers(write, vaults, lost, answers, report)
      await write.marks.save()
    })
    return settled
  }

  /** The last version that the authors of both `head` and this device's own version `h` had seen, if it is still there. */
  async #commonVersion(context: EngineContext, head: FolderRecord, h: number): Promise<Entity | undefined> {
    const { view, state } = this.#folder
    const records = view?.records.values().filter(({ i, d }) => i === head.i && !d)
    const decode = (record: FolderRecord | undefined) =>
      record && decodeWire(context, localWire(context.store.localIds, this.#wire(record))).catch(() => undefined)
    const known = [...(records ?? [])].toSorted((a, b) => b.h - a.h)
    const served = await openServed(context, localWire(context.store.localIds, this.#wire(head)))
    const theirs = 'entity' in served ? versionOf(served) : 'deletion' in served && served.deletion
    const own = await decode(known.find((record) => record.o === state.deviceId && record.h === h))
    if (!theirs || !own) return undefined
    for (const record of known) {
      const earlier = await decode(record)
      // The clock values are not enough: a copied profile writes as the same device.
      if (earlier && [theirs, versionOf(own)].every((version) => isBasedOn(version, versionOf(earlier))))
        return earlier.entity
    }
    return undefined
  }

  #isStillWritten({ files }: FolderView): boolean {
    const since = this.#folder.clock() - STILL_WRITING_MS
    return files.some(({ status, modifiedAt }) => status === 'partial' && (modifiedAt ?? 0) > since)
  }

  #record(change: SyncPushChange, head: FolderRecord | undefined, h: number): FolderRecord {
    const { id, type, deleted, data, baseRevision } = change
    const { deviceId } = this.#folder.state
    // If the current version is not the one that was changed, this record does not include it, and its author has to be
    // told.
    const seen = head?.h === Number(baseRevision) ? head.v : {}
    return {
      r: newId(),
      i: id,
      t: type,
      o: deviceId,
      h,
      v: { ...seen, [deviceId]: h },
      d: deleted,
      x: data,
    }
  }

  #wire({ i: id, t: type, h, d: deleted, x }: FolderRecord): ItemWire {
    return {
      id,
      vaultId: this.#folder.state.vaultId,
      type,
      revision: String(h),
      keyVersion: FOLDER_KEY_VERSION,
      deleted,
      data: x,
      updatedAt: Math.floor(h / STEPS_PER_MS),
    }
  }
}
