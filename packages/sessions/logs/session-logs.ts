import { z } from 'zod'
import { Emitter } from '#core-model/emitter'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { LOG_TRUNCATION_MARKER, logUploadedMetaKey, SessionLog } from '#core-model/terminal/session-log'
import { recordingsToPrune } from '#core-model/terminal/recording-retention'
import type { VelmarchApp } from '#services/app'
import type { EntityService } from '#services/context'
import { getVault, isPersonalKind } from '#services/vaults/vault-rules'
import type { Store } from '#store/store'
import type { ChangeEvent, RecordOf } from '#store/types'
import { encodeLogEvent, eventsIn } from './log-events.ts'

const UNFINISHED_META = 'device.sessionLogs.unfinished'
/** The first chunk of a log whose beginning was dropped. */
const MARKER = encodeLogEvent(0, Buffer.from(LOG_TRUNCATION_MARKER))

const MB = 1_048_576

const logger = createLogger('session-services.log')

const LiveLog = z.object({
  /** The last saved version. */
  log: SessionLog,
  isSaved: z.boolean(),
  /** Begun while logs were not synced. Colleagues do not get it later, unless the person says so. */
  isPrivate: z.boolean().optional(),
})
type LiveLog = z.infer<typeof LiveLog>

/** The content of a log when it is saved. */
interface Content {
  /** The sizes of its chunks, without the marker. */
  sizes: readonly number[]
  /** If older chunks were dropped, the first one that is left. */
  cutBefore?: number | undefined
  /** The current time by default. */
  endedAt?: number
  /** Whether its session adds nothing more. */
  isOver: boolean
}

/** Manages the records of session logs, including those in progress. */
export class SessionLogs {
  readonly #entities: EntityService
  readonly #settings: VelmarchApp['settings']
  readonly #live = new Map<string, LiveLog>()
  /** Logs whose sessions go on in another one, which must not replace them. */
  readonly #continued = new Set<string>()
  /** Whether the list of unfinished logs is stored, from which they are completed after a crash. */
  #isNoted = true
  readonly #deletions = new Emitter<[SessionLog]>(logger.warn, 'log listener threw')
  /** Whether a window shows this log. */
  readonly #isRead: (id: string) => boolean

  constructor(
    { entities, settings }: Pick<VelmarchApp, 'entities' | 'settings'>,
    isRead: (id: string) => boolean = () => false,
  ) {
    this.#entities = entities
    this.#settings = settings
    this.#isRead = isRead
    // Ends with the profile, like this object.
    entities.context.onChange((change) => {
      this.#follow(change).catch((error: unknown) => {
        logger.warn('logs in progress do not follow a change', { error: messageOf(error) })
      })
    })
  }

  get chunks(): Store['logChunks'] {
    return this.#entities.context.store.logChunks
  }

  begin(log: SessionLog): void {
    this.#live.set(log.id, { log, isSaved: false, isPrivate: !this.#settings.get()['sync.syncLogs'] })
    this.#isNoted = false
  }

  /** Called when the person has deleted a log to which its session still adds. */
  onDeleted(listener: (log: SessionLog) => void): () => void {
    return this.#deletions.on(listener)
  }

  async end(id: string): Promise<void> {
    const last = this.#live.get(id)
    this.#live.delete(id)
    if (last?.isSaved && last.log.live) await this.#entities.transaction(noteEnd(id))
    this.#isNoted = false
    await this.noteUnfinished()
  }

  /** The core has crashed. When the person tries again, a new session begins a new log. */
  keepBeside(id: string): void {
    this.#continued.add(id)
  }

  isWanted(id: string): boolean {
    return this.#live.has(id)
  }

  /** The person has deleted the vault's logs. So are the ones in progress, even if logging is turned on again soon. */
  async endVault(vaultId: string): Promise<void> {
    for (const [id, { log }] of this.#live) {
      if (log.vaultId !== vaultId) continue
      this.#live.delete(id)
      // It may have been saved since the vault's logs were deleted.
      await this.#entities.delete([id])
      await this.chunks.deleteLog(id)
    }
    this.#isNoted = false
    await this.noteUnfinished()
  }

  /** Must be called before a chunk is written: after a crash, an unknown chunk would never be deleted. */
  async noteUnfinished(): Promise<void> {
    if (this.#isNoted) return
    this.#isNoted = true
    await this.#entities.context.store.meta.set(UNFINISHED_META, Object.fromEntries(this.#live))
  }

  /** Returns false if the log is no longer wanted. Its chunks are then deleted. */
  async save(id: string, content: Content): Promise<boolean> {
    // The vault may change while this waits for its turn.
    const log = await this.#entities.transaction((entities) => saveLog(entities, this.#live.get(id), id, content))
    if (!log) {
      this.#live.delete(id)
      return false
    }
    this.#live.set(id, { log, isSaved: true })
    this.#isNoted = false
    await this.#deleteReplacedBy(log)
    return true
  }

  /** Completes logs that were interrupted by a crash. Called when the profile opens. */
  async finishInterrupted(): Promise<void> {
    const noted = await this.#entities.context.store.meta.get(UNFINISHED_META)
    for (const [id, entry] of Object.entries(Object(noted))) {
      const { success, data: live } = LiveLog.safeParse(entry)
      if (!success) continue
      this.#live.set(id, live)
      try {
        const content = await this.#contentOf(live.log)
        if (live.isSaved || content.sizes.length > 0) await this.save(id, content)
        this.#live.delete(id)
      } catch (error) {
        logger.warn('failed to finish an interrupted session log', { id, error: messageOf(error) })
      }
    }
    this.#isNoted = false
    await this.noteUnfinished()
  }

  async #contentOf({ id, startedAt }: SessionLog): Promise<Content> {
    const stored = await this.#entities.get(id)
    const hasMarker = stored?.type === 'session_log' && stored.truncated
    const indexes = await this.chunks.list(id)
    const sizes = []
    let last: Uint8Array | undefined
    for (const index of indexes) {
      if (index === 0 && hasMarker) continue
      last = await this.chunks.get(id, index)
      sizes.push(last.length)
    }
    const seconds = last && eventsIn(last).at(-1)?.[0]
    const cutBefore = indexes[0] === 0 ? undefined : indexes[0]
    return { sizes, cutBefore, endedAt: startedAt + Math.round((seconds ?? 0) * 1000), isOver: true }
  }

  async #follow({ ids, moved = new Map() }: ChangeEvent): Promise<void> {
    const inMoved = [...this.#live].filter(([, { log }]) => moved.has(log.vaultId))
    for (const [id, live] of inMoved)
      this.#live.set(id, { ...live, log: { ...live.log, vaultId: moved.get(live.log.vaultId)! } })
    for (const [id, { log, isSaved }] of this.#live) {
      if (!isSaved || !ids.includes(id) || (await this.#entities.context.store.getItem(id))) continue
      this.#live.delete(id)
      this.#isNoted = false
      this.#deletions.emit(log)
    }
    if (inMoved.length === 0) return
    this.#isNoted = false
    await this.noteUnfinished()
  }

  /**
   * For each host, only the person's newest log is kept, and those that are bookmarked, have a comment, are being read
   * or still grow.
   */
  async #deleteReplacedBy(log: SessionLog): Promise<void> {
    const own = await this.#ownLogs(log)
    if (log.hostId === null) return this.#deleteAboveLimit(log, own)
    const replaced = own.filter(
      (other) =>
        other.hostId === log.hostId &&
        other.startedAt < log.startedAt &&
        !other.bookmarked &&
        other.comment.trim() === '' &&
        !other.live &&
        !this.#live.has(other.id) &&
        !this.#isRead(other.id) &&
        !this.#continued.has(other.id),
    )
    await this.#entities.delete(replaced.map(({ id }) => id))
  }

  /** Of the same vault and person. In a personal vault, they may have had no account, or another one. */
  async #ownLogs({ vaultId, authorUserId }: SessionLog): Promise<RecordOf<'session_log'>[]> {
    const isPersonal = isPersonalKind(await getVault(this.#entities.context, vaultId))
    const logs = await this.#entities.list('session_log', vaultId)
    return logs.filter((log) => isPersonal || log.authorUserId === authorUserId)
  }

  /**
   * No later log replaces that of a terminal without a saved host. So all of this device may take as much space as its
   * recordings, apart from those that somebody has marked or commented.
   */
  async #deleteAboveLimit({ deviceName }: SessionLog, own: readonly RecordOf<'session_log'>[]): Promise<void> {
    const logs = own.filter(
      (other) =>
        other.hostId === null &&
        other.deviceName === deviceName &&
        !other.bookmarked &&
        !other.comment &&
        !this.#isRead(other.id),
    )
    const sizes = logs.map(({ id, startedAt, byteLength, live }) => ({
      id,
      startedAt,
      byteLength,
      live: live === true || this.#live.has(id),
    }))
    const storageBytes = this.#settings.get()['recording.storageMb'] * MB
    await this.#entities.delete(recordingsToPrune(sizes, { now: 0, retentionDays: 0, storageBytes }))
  }
}

async function saveLog(
  entities: EntityService,
  live: LiveLog | undefined,
  id: string,
  { sizes, cutBefore, endedAt, isOver }: Content,
): Promise<SessionLog | undefined> {
  const { store } = entities.context
  const { logChunks, meta } = store
  const stored = await entities.get(id)
  const vault = (await store.listVaults()).find((one) => one.id === live?.log.vaultId)
  if (!live || !vault || (live.isSaved && !stored)) {
    await logChunks.deleteLog(id)
    return undefined
  }
  const { log } = live
  const known = stored?.type === 'session_log' ? stored : log
  if (cutBefore !== undefined) await closeGap(logChunks, id, cutBefore)
  // Chunks that were already uploaded may have changed since, so all are uploaded again.
  const uploadedKey = logUploadedMetaKey(id)
  if (stored && (await meta.get(uploadedKey))) await meta.set(uploadedKey, null)

  const truncated = known.truncated || cutBefore !== undefined
  const content: SessionLog = {
    ...log,
    bookmarked: known.bookmarked,
    comment: known.comment,
    endedAt: endedAt ?? entities.context.clock(),
    byteLength: sizes.reduce((sum, size) => sum + size, truncated ? MARKER.length : 0),
    chunkCount: sizes.length + Number(truncated),
    truncated,
    live: isOver ? undefined : true,
  }
  // The content of a log is not sent either once its vault keeps none.
  const isPrivate = !vault.loggingEnabled || (live.isPrivate === true && !isPersonalKind(vault))
  await entities.save(content, { localOnly: !stored && isPrivate })
  return content
}

/** The log was saved when its session had lost its connection, and has not grown since. */
const noteEnd = (id: string) => async (entities: EntityService) => {
  const stored = await entities.get(id)
  if (stored?.type === 'session_log') await entities.save({ ...stored, live: undefined })
}

/** Inserts the marker as the first chunk and renumbers the remaining ones. */
async function closeGap(chunks: Store['logChunks'], id: string, from: number): Promise<void> {
  let next = 1
  for (const index of await chunks.list(id)) {
    if (index < from) continue
    if (index !== next) await chunks.put(id, next, await chunks.get(id, index))
    next++
  }
  await chunks.put(id, 0, Buffer.from(MARKER))
  await chunks.deleteFrom(id, next)
}
