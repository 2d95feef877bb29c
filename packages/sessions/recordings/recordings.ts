import { errorWithText } from '#core-model/error-text'
import { promisify } from 'node:util'
import { constants, deflateRaw } from 'node:zlib'
import { fromUtf8 } from '#core-model/bytes'
import { recordingsToPrune } from '#core-model/terminal/recording-retention'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import type { VelmarchApp } from '#services/app'
import { yieldIfOverdue } from '#store/time-slice'

const MB = 1_048_576
const LINE_FEED = 0x0a
/** Terminal output still shrinks to a tenth at this level. */
const QUICKLY = { level: constants.Z_BEST_SPEED }

const deflate = promisify(deflateRaw)

/** The recordings on this device. */
export class RecordingService {
  readonly #app: VelmarchApp
  readonly #isRunning: (id: string) => boolean

  /**
   * After a crash or with a full disk, a stored recording may still be marked as live. It only is if its recorder is
   * running.
   */
  constructor(app: VelmarchApp, isRunning: (id: string) => boolean) {
    this.#app = app
    this.#isRunning = isRunning
  }

  /** Newest first. A full disk may have left one without content, which only the next start can delete. */
  async list(): Promise<SessionRecording[]> {
    return (await this.#app.store.recordings.list())
      .filter(({ id, live, chunkCount }) => !live || chunkCount > 0 || this.#isRunning(id))
      .map((recording) => this.#withCurrentState(recording))
  }

  async require(id: string): Promise<SessionRecording> {
    const recording = await this.#app.store.recordings.get(id)
    if (!recording) throw errorWithText('NOT_FOUND_record', { id })
    return this.#withCurrentState(recording)
  }

  /** The chunks of the asciicast, which can be 100 MB long. */
  async *cast(id: string, start = 0, end = Infinity): AsyncGenerator<Uint8Array, void, void> {
    const { recordings } = this.#app.store
    for (const index of await recordings.chunks(id)) {
      if (index < start || index >= end) continue
      await yieldIfOverdue()
      yield await recordings.getChunk(id, index)
    }
  }

  /** Like `cast`, but compressed, because sending data to a window is slow. */
  async deflated(id: string, start: number, end: number): Promise<Uint8Array> {
    const chunks: Uint8Array[] = []
    for await (const chunk of this.cast(id, start, end)) chunks.push(chunk)
    return deflate(Buffer.concat(chunks), QUICKLY)
  }

  /** Skips recordings in progress. */
  async delete(ids: readonly string[]): Promise<void> {
    const live = new Set((await this.list()).filter((recording) => recording.live).map(({ id }) => id))
    for (const id of ids) if (!live.has(id)) await this.#app.store.recordings.delete(id)
  }

  async teamOf(recording: SessionRecording): Promise<string | null> {
    return (await this.#teamFinder([recording]))(recording)
  }

  /** Completes recordings that were interrupted by a crash. Called when the profile opens. */
  async finishInterrupted(): Promise<void> {
    const { recordings } = this.#app.store
    await recordings.deleteOrphanChunks()
    for (const recording of await recordings.list()) {
      if (!recording.live || this.#isRunning(recording.id)) continue
      const counted = await this.#counted(recording)
      if (counted.chunkCount === 0) await recordings.delete(recording.id)
      else await recordings.put(this.#withCurrentState(counted))
    }
  }

  /** Deletes recordings that are too old for their vault, and the oldest ones if all together take too much space. */
  async prune(): Promise<void> {
    const { store, settings, entities } = this.#app
    const all = await this.list()
    const now = await entities.context.settledTime()
    const byTeam = Map.groupBy(all, await this.#teamFinder(all))
    const tooOld = new Set(
      [...byTeam].flatMap(([teamId, group]) =>
        recordingsToPrune(group, { now, retentionDays: this.#retentionDays(teamId), storageBytes: Infinity }),
      ),
    )
    const rest = all.filter(({ id }) => !tooOld.has(id))
    const storageBytes = settings.get()['recording.storageMb'] * MB
    const tooMuch = recordingsToPrune(rest, { now, retentionDays: 0, storageBytes })
    for (const id of [...tooOld, ...tooMuch]) await store.recordings.delete(id)
  }

  /**
   * Finds the team of a recording. Earlier versions stored only its host, which may have been deleted since. All hosts
   * are read together: a query for each would hold up those of the first window.
   */
  async #teamFinder(recordings: readonly SessionRecording[]): Promise<(recording: SessionRecording) => string | null> {
    const { store } = this.#app
    const hostIds = recordings.flatMap(({ vaultId, hostId }) =>
      vaultId === undefined && hostId !== null ? hostId : [],
    )
    const hosts = [...(await store.listTombstones('host')), ...(await store.getItems(hostIds)).values()]
    const vaultOfHost = new Map(hosts.map(({ id, vaultId }) => [id, vaultId]))
    const teamOfVault = new Map((await store.listVaults()).map(({ id, teamId }) => [id, teamId]))
    return ({ vaultId, teamId = null, hostId }) =>
      vaultId === undefined ? (teamOfVault.get(vaultOfHost.get(hostId ?? '') ?? '') ?? null) : teamId
  }

  /** The retention time that a team requires. Unlimited while its policy cannot be read. */
  #retentionDays(teamId: string | null): number {
    const { settings, policy } = this.#app
    if (!teamId) return settings.get()['recording.retentionDays']
    if (policy.current().unavailable?.includes(teamId)) return 0
    return settings.for({ teams: [teamId], personal: false })['recording.retentionDays']
  }

  /** Counts the stored chunks: a crash may have happened after writing a chunk and before updating the record. */
  async #counted(recording: SessionRecording): Promise<SessionRecording> {
    let { byteLength, chunkCount, durationMs } = recording
    for await (const chunk of this.cast(recording.id, chunkCount)) {
      byteLength += chunk.length
      chunkCount++
      const lastLine = chunk.lastIndexOf(LINE_FEED, -2) + 1
      // The first line is the header.
      const seconds = Number.parseFloat(fromUtf8(chunk.subarray(lastLine + '['.length)))
      if (seconds > 0) durationMs = Math.round(seconds * 1000)
    }
    return { ...recording, byteLength, chunkCount, durationMs }
  }

  #withCurrentState(recording: SessionRecording): SessionRecording {
    if (!recording.live || this.#isRunning(recording.id)) return recording
    const { startedAt, durationMs, endedAt } = recording
    return { ...recording, live: false, endedAt: Math.max(endedAt ?? 0, startedAt + durationMs) }
  }
}
