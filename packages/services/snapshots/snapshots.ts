/*
 * Keeps sealed copies of the vaults in a folder and brings chosen ones back. Writing goes through
 * one task queue: it encodes the vaults, seals each under the snapshot's id, stores the file,
 * reads it back and only then prunes older files. Reading opens the sections and parses them into
 * a backup payload, which the preview and the restore share. The daily check starts when the
 * profile opens and ends on close. A profile without snapshot options has no folder, so creating
 * yields null and listing yields an empty array.
 */
import type { SnapshotRestorePreview, SnapshotView } from '#contract/ipc/views/data'
import { ENTITY_TYPES } from '#core-model/base'
import { Emitter } from '#core-model/emitter'
import { errorWithText } from '#core-model/error-text'
import { internalError, isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { TaskQueue } from '#core-model/task-queue'
import { isHistoryType } from '#core-model/records/history'
import { isSharedVault } from '#core-model/records/approvals'
import type { RestoreChoices } from '#core-model/records/restore-plan'
import type { SnapshotReason } from '#core-model/records/snapshot-records'
import { fromLongB64U, toLongB64U } from '#crypto/long-bytes'
import { type JsonParts, parseWithLists } from '#crypto/long-json'
import { attempt } from '#crypto/provider'
import { BackupPayload, encodeVault, readVaults } from '../backup/payload.ts'
import { previewRestore, restoreChosen } from '../backup/plan.ts'
import type { EntityService } from '../context.ts'
import { getPersonalVault } from '../vaults/personal-vault.ts'
import { countsOf, fileNameOf, SNAPSHOT_FORMAT, SNAPSHOT_VERSION, type SnapshotFile, unreadable } from './file.ts'
import { logger, notFound, SnapshotFolder, type SnapshotStorage } from './folder.ts'
import { localDay, MAX_TOTAL_BYTES, snapshotsToPrune } from './retention.ts'

/** Long enough for a series of edits to be finished. */
const DAILY_DELAY_MS = 60_000
/**
 * Edits trigger a check of their own. The poll covers a profile that stays open past midnight
 * without any edit.
 */
const DAILY_POLL_MS = 60 * 60_000
/** Nobody restores the history, which would leave room for only a few snapshots. */
const SAVED_TYPES = ENTITY_TYPES.filter((type) => !isHistoryType(type))

export interface SnapshotOptions {
  storage: SnapshotStorage
  appVersion: string
  maxBytes?: number
}

interface CreateOptions {
  /** Skips the snapshot if the newest one has the same content. */
  dedupe?: boolean
  /**
   * The version recorded before an update. It is stored in the file and stays null for snapshots
   * taken for other reasons.
   */
  fromVersion?: string | null
}

/** Full copies of the vaults on this device. Taken once a day, and before operations that may delete a lot of data. */
export class SnapshotService {
  /** Null until the profile has opened. */
  versionAtOpen: { previous: string | null; changed: boolean; fresh: boolean } | null = null

  readonly #entities: EntityService
  /** Undefined for a profile without snapshots. */
  readonly #keeping: (SnapshotOptions & { folder: SnapshotFolder }) | undefined
  /**
   * Code that already runs inside a queued task calls `#create` directly. Awaiting the public
   * `create` there would wait for a task queued behind the current one.
   */
  readonly #writes = new TaskQueue()
  readonly #changes = new Emitter(logger.warn, 'snapshot listener failed')
  #stopWatching: (() => void) | undefined
  /**
   * Checked when a task starts to create a snapshot, not when it is queued, so one that waited
   * until after `close` writes nothing.
   */
  #isClosed = false

  constructor(entities: EntityService, options: SnapshotOptions | undefined) {
    this.#entities = entities
    this.#keeping = options && { ...options, folder: new SnapshotFolder(options.storage) }
  }

  get available(): boolean {
    return this.#keeping !== undefined
  }

  onChange(listener: () => void): () => void {
    return this.#changes.on(listener)
  }

  async list(): Promise<SnapshotView[]> {
    // The file name is dropped, so callers refer to a snapshot by its id alone.
    return ((await this.#keeping?.folder.list()) ?? []).map(({ name: _name, ...summary }) => summary)
  }

  /** Null if no snapshot was written. */
  create(reason: SnapshotReason, options: CreateOptions = {}): Promise<SnapshotView | null> {
    return this.#writes.run(() => this.#create(reason, options))
  }

  /**
   * Rejects with the not-found error if the profile has no snapshots. Each section is opened and
   * parsed on its own, then the whole is validated as a backup whose export time is the creation
   * time of the snapshot.
   */
  async read(id: string): Promise<BackupPayload> {
    const file = await this.#folder.read((await this.#folder.find(id)).name)
    const vaults: unknown[] = []
    for (const bytes of await this.#openSections(file)) vaults.push(await parseWithLists(bytes, 'entities'))
    return BackupPayload.parse({ exportedAt: file.createdAt, vaults })
  }

  async preview(id: string): Promise<SnapshotRestorePreview> {
    const { name: _name, ...snapshot } = await this.#folder.find(id)
    const payload = await this.read(id)
    const { context } = this.#entities
    const here = new Set((await context.store.listVaults()).map((vault) => vault.id))
    const personal = await getPersonalVault(context)
    // True if the snapshot lacks the current personal vault and holds an unshared vault that is
    // not on this device. With personal vault A here, a snapshot of only local vault B gives true,
    // while one of A and B gives false.
    const isAdded =
      !payload.vaults.some(({ vault }) => vault.id === personal.id) &&
      payload.vaults.some(({ vault }) => !isSharedVault(vault) && !here.has(vault.id))
    return { snapshot, isAdded, ...(await previewRestore(this.#entities, payload, 'snapshot')) }
  }

  /** Restores the person's own vaults, and the shared ones that are chosen. `undoId` is a snapshot of the state before. */
  restore(id: string, { vaultIds = [], removeIds }: Partial<RestoreChoices> = {}) {
    return this.#writes.run(async () => {
      // Read before the undo snapshot is written: an unreadable snapshot then fails without side
      // effects, and the pruning in `#create` cannot remove the chosen file before its content is
      // in memory.
      const payload = await this.read(id)
      const undo = await this.#create('restore', {})
      // Without `dedupe`, null does not mean that the content was unchanged. It means the service
      // has closed, and nothing may be replaced without a way back.
      if (!undo) throw failed('The state before the restore could not be saved')
      const restored = await this.#entities.transaction(async (inner) => {
        const { plan, report } = await restoreChosen(inner, payload, 'snapshot', { vaultIds, removeIds, extras: [] })
        return {
          undoId: undo.id,
          added: plan.add.length,
          changed: plan.change.length,
          removed: plan.remove.length,
          warnings: report.warnings,
        }
      })
      // Reached only after the transaction has succeeded, so a failed restore leaves this value as
      // it was.
      await this.#entities.context.store.loss.set(false)
      return restored
    })
  }

  delete(id: string): Promise<void> {
    return this.#writes.run(async () => {
      // The `#folder` getter would throw here. Deleting in a profile without snapshots simply
      // finishes.
      if (!this.#keeping) return
      await this.#folder.remove((await this.#folder.find(id)).name)
      this.#changes.emit()
    })
  }

  /** Removes a vault from all snapshots, because this device may no longer store its data. */
  forgetVault(vaultId: string): Promise<void> {
    return this.#writes.run(async () => {
      for (const { name } of (await this.#keeping?.folder.list()) ?? []) {
        const file = await this.#folder.read(name)
        // The remaining sections are kept sealed as they are. That works because the file keeps
        // its id, which is part of the name each section was sealed under.
        const sections = file.sections.filter((section) => section.vaultId !== vaultId)
        if (sections.length === file.sections.length) continue
        // A snapshot of vaults A and B is rewritten under the same name with B alone when A is
        // forgotten. One that held only A is removed.
        await (sections.length > 0 ? this.#folder.write({ ...file, sections }, name) : this.#folder.remove(name))
        this.#changes.emit()
      }
    })
  }

  /** Takes a snapshot before a new version of the application changes the data, and starts the daily ones. */
  async opened(fresh: boolean): Promise<void> {
    if (!this.#keeping) return
    const { folder, appVersion } = this.#keeping
    try {
      await folder.removeUnfinished()
      const previous = await folder.recordedVersion()
      const changed = previous !== appVersion
      // Set before the snapshot is attempted, so it is available even if writing fails.
      this.versionAtOpen = { previous, changed, fresh }
      if (changed && !fresh) await this.create('update', { fromVersion: previous })
      // Recorded only after the snapshot. If that throws, the old version stays on record and the
      // next opening tries again. A fresh profile has nothing to save but still records its
      // version.
      if (changed) await folder.recordVersion(appVersion)
    } catch (error) {
      // Logged and not thrown, so the profile still opens and the daily check below still starts.
      logger.error('the snapshot before the update could not be written', { error })
    }
    this.#stopWatching = this.#watch()
  }

  /** Waits for a write in progress, because the database is closed next. */
  close(): Promise<void> {
    // Set first, so that tasks still waiting in the queue write nothing while `settled` waits for
    // them.
    this.#isClosed = true
    this.#stopWatching?.()
    return this.#writes.settled()
  }

  get #folder(): SnapshotFolder {
    if (!this.#keeping) throw notFound()
    return this.#keeping.folder
  }

  async #create(reason: SnapshotReason, { dedupe, fromVersion = null }: CreateOptions): Promise<SnapshotView | null> {
    if (!this.#keeping || this.#isClosed) return null
    const { appVersion, maxBytes = MAX_TOTAL_BYTES } = this.#keeping
    const { context } = this.#entities
    const vaults = await readVaults(this.#entities, undefined, SAVED_TYPES)
    // Parallel to `vaults`: the same index is used for sealing below and for comparing with the
    // stored sections.
    const contents: JsonParts[] = []
    for (const vault of vaults) contents.push(await encodeVault(vault))
    // Compared before sealing, because the encoded content carries neither the new id nor the
    // creation time, which would differ every time.
    if (dedupe && (await this.#newestHolds(contents))) return null

    const id = newId()
    const createdAt = context.clock()
    const head = { format: SNAPSHOT_FORMAT, v: SNAPSHOT_VERSION, id, createdAt, reason } as const
    const file: SnapshotFile = { ...head, appVersion, fromVersion, sections: [] }
    for (const [index, { vault, entities }] of vaults.entries()) {
      // `#openSections` must build the same `id:vaultId` string. Changing the format here alone
      // would make stored snapshots unreadable.
      const sealed = await toLongB64U(await context.store.sealSnapshot(`${id}:${vault.id}`, contents[index]!))
      file.sections.push({ vaultId: vault.id, kind: vault.kind, counts: countsOf(entities), sealed })
    }
    const summary = await this.#writeChecked(file, contents)

    // Pruning follows the checked write, so a failed snapshot does not cost an older one. A file
    // that cannot be removed is only logged, since the new snapshot is already valid.
    for (const { name } of snapshotsToPrune(await this.#folder.list(), await context.settledTime(), maxBytes))
      await this.#folder
        .remove(name)
        .catch((error: unknown) => logger.warn('removing an old snapshot failed', { error }))
    this.#changes.emit()
    return summary
  }

  /** The caller is about to delete data and relies on this snapshot, so it is read back before it counts. */
  async #writeChecked(file: SnapshotFile, contents: JsonParts[]): Promise<SnapshotView> {
    const name = fileNameOf(file)
    try {
      const summary = await this.#folder.write(file)
      const stored = await this.#openSections(await this.#folder.read(name))
      // `areSame` would also reject a different count. Checking it first gives the more precise
      // message.
      if (stored.length !== contents.length) throw failed('The snapshot is incomplete')
      if (!areSame(stored, contents)) throw failed('The snapshot does not read back as it was written')
      return summary
    } catch (error) {
      // The first error is the one that matters to the caller.
      await this.#folder.remove(name).catch(() => {})
      logger.error('writing a snapshot failed', { reason: file.reason, error })
      // Errors that already carry the snapshot code keep their message. Others, such as a failed
      // disk write, are wrapped with the original as cause.
      if (isVelmarchError(error, 'SNAPSHOT_FAILED')) throw error
      throw errorWithText('SNAPSHOT_FAILED', { cause: error })
    }
  }

  async #newestHolds(contents: JsonParts[]): Promise<boolean> {
    // Relies on the folder listing the newest snapshot first. An empty folder gives undefined,
    // which counts as different.
    const [newest] = await this.#folder.list()
    try {
      return newest !== undefined && areSame(await this.#openSections(await this.#folder.read(newest.name)), contents)
    } catch {
      // A snapshot that cannot be decrypted is useless.
      return false
    }
  }

  /**
   * Returns the plain bytes in the order of the sections, which the comparisons depend on. One
   * section that fails to decode or open rejects the whole snapshot.
   */
  async #openSections({ id, sections }: SnapshotFile): Promise<Uint8Array[]> {
    const opened = []
    for (const { vaultId, sealed } of sections) {
      const envelope = await fromLongB64U(sealed).catch(() => Promise.reject(unreadable('a vault is damaged')))
      const open = () => this.#entities.context.store.openSnapshot(`${id}:${vaultId}`, envelope)
      // After a fresh start without the passphrase, the folder still holds the snapshots of the old key.
      opened.push(attempt(open, () => unreadable('it was made with another key, or is damaged')))
    }
    return opened
  }

  #watch(): () => void {
    const check = () =>
      void this.#writes
        .run(() => this.#takeDaily())
        .catch((error: unknown) => logger.warn('the daily snapshot failed', { error }))
    let soon: NodeJS.Timeout | undefined
    const checkSoon = () => {
      // A pending timer is kept, not extended. Edits at 0, 20 and 50 seconds lead to one check at
      // 60 seconds, so steady editing cannot postpone it forever. The variable is cleared before
      // the check, so an edit during it schedules another.
      soon ??= setTimeout(() => {
        soon = undefined
        check()
      }, DAILY_DELAY_MS).unref()
    }
    // Also checks one minute after opening, without waiting for an edit. The timers are
    // unreferenced and do not keep the process running.
    checkSoon()
    const poll = setInterval(check, DAILY_POLL_MS).unref()
    const stopListening = this.#entities.context.onChange(checkSoon)
    return () => {
      // Listening ends first, so no change can start a new timer after the current one is cleared.
      stopListening()
      clearTimeout(soon)
      clearInterval(poll)
    }
  }

  async #takeDaily(): Promise<void> {
    const { context } = this.#entities
    const today = localDay(context.clock())
    // Only a daily snapshot of the same local day counts. After an update snapshot today the check
    // still goes on, and `dedupe` then skips the write if nothing has changed since.
    const isTaken = (await this.list()).some(
      ({ reason, createdAt }) => reason === 'daily' && localDay(createdAt) === today,
    )
    // An empty store is not copied. When `dedupe` skips the write, no daily snapshot exists for
    // today, so later checks compare again until the content differs.
    if (!isTaken && (await context.store.countItems()).size > 0) await this.#create('daily', { dedupe: true })
  }
}

const failed = (message: string) => internalError('SNAPSHOT_FAILED', message)

const areSame = (stored: Uint8Array[], contents: JsonParts[]): boolean =>
  stored.length === contents.length && stored.every((bytes, index) => consistsOf(bytes, contents[index]!))

/**
 * Compares without joining the parts into one buffer. Parts of 4 and 3 bytes are matched with
 * ranges 0 to 4 and 4 to 7, leaving `at` at 7. If `bytes` has 9 bytes, the final check fails. If
 * it has 6, the second range is cut to 2 bytes and differs.
 */
function consistsOf(bytes: Uint8Array, parts: JsonParts): boolean {
  let at = 0
  return (
    parts.every((part) => Buffer.compare(part, bytes.subarray(at, (at += part.length))) === 0) && at === bytes.length
  )
}
