import { errorWithText } from '#core-model/error-text'
import type { XferBulkResult, XferView } from '#contract/ipc/views/transfers'
import { Emitter } from '#core-model/emitter'
import { internalError, unlessMissing } from '#core-model/errors'
import { endedLongAgo } from '#core-model/files/transfer-queue'
import { newId, newMark } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import { isDeepStrictEqual } from 'node:util'
import type { Params, Result } from '#rpc/methods'
import type { FsTarget, RpcErrorData } from '#rpc/types'
import { errorKind, toErrorData } from '../connect/errors.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { soonSaved } from '../soon-saved.ts'
import {
  type ChannelLookups,
  leadsElsewhere,
  placeOf,
  rebind,
  refuseCopyIntoItself,
  targetOf,
  writtenPaths,
} from './ends.ts'
import { type HostPlace, isSamePlace, type Place, type UnfinishedEntry, UnfinishedList } from './unfinished.ts'

const DAY_MS = 86_400_000
/** How old the saved progress may be after a crash. Saving writes to the disk. */
const SAVE_MS = 10_000
/** How long a host that no longer responds may hold up the end of the application. */
const END_MS = 5000

const logger = createLogger('session-services:transfer')

type Request = Params<'xfer.start'>
type Marked = Request & { mark: string }
type Started = Result<'xfer.start'>
type Note = Params<'xfer.progress'> | Params<'xfer.done'>

/** Omitted fields use the settings. */
export type XferInput = Omit<Request, 'conflict' | 'mark' | 'elsewhere' | 'since'> &
  Partial<Pick<Request, 'conflict'>> & {
    /** Its target is of no use once the application has ended, so that nobody could resume it. */
    isTemporary?: boolean
  }

interface Queued {
  view: XferView
  params: Marked
  isTemporary?: boolean | undefined
  savedAt: number
}

export function isLive({ status }: Pick<XferView, 'status'>): boolean {
  return status === 'paused' || isMoving({ status })
}

/** All copies by the core: the queue that windows show, and the list of unfinished transfers. */
export class TransferService {
  /** Resolves when the saved list is read and old entries are removed. Never rejects. */
  readonly ready: Promise<unknown>
  readonly #deps: SessionDeps
  readonly #channels: ChannelLookups
  readonly #unfinished: UnfinishedList
  readonly #queue = new Map<string, Queued>()
  readonly #changes = new Emitter<[XferView]>(logger.warn, 'transfer listener threw')
  readonly #sweeps = new TaskQueue()
  readonly #swept = new Emitter<[count: number]>(logger.warn, 'transfer listener threw')
  readonly #subscriptions: (() => void)[]
  #isOver = false

  constructor(deps: SessionDeps, channels: ChannelLookups) {
    const { core } = deps
    this.#deps = deps
    this.#channels = channels
    this.#unfinished = new UnfinishedList(deps.meta)
    core.setReverseHandler('xfer.conflict', (conflict, { signal }) => this.#ask(conflict, signal))
    this.#subscriptions = [
      core.onNotification('xfer.progress', (note) => this.#handleNotification(note)),
      core.onNotification('xfer.done', (note) => this.#handleNotification(note)),
      () => core.setReverseHandler('xfer.conflict'),
    ]
    this.ready = this.sweepUnfinished()
  }

  async start({ isTemporary, ...input }: XferInput): Promise<Started> {
    refuseCopyIntoItself(this.#channels, input)
    return this.#begin({ ...this.#withDefaults(input), mark: newMark() }, isTemporary)
  }

  async pause(xferId: string): Promise<void> {
    const { view } = this.#queued(xferId)
    if (!isMoving(view)) return
    await this.#deps.core.request('xfer.pause', { xferId })
    if (isMoving(view)) this.#update(view, { status: 'paused', rateBps: 0, etaMs: null })
  }

  async resume(xferId: string): Promise<void> {
    const queued = this.#queued(xferId)
    const { view, params: old } = queued
    if (view.status !== 'paused') return
    const params = rebind(this.#channels, old)
    const { src, dst } = params
    await this.#deps.core.request('xfer.resume', {
      xferId,
      ...(src !== old.src && { src: src.target }),
      ...(dst !== old.dst && { dst: dst.target }),
    })
    queued.params = params
    Object.assign(view, this.#endsOf(params))
    if (view.status === 'paused') this.#update(view, { status: 'running' })
  }

  /** Never rejects. A transfer whose other channel is still missing goes on waiting. */
  async resumeCutOff(): Promise<void> {
    for (const [xferId, { view }] of this.#queue) {
      if (view.status !== 'paused' || !view.isCutOff) continue
      await this.resume(xferId).catch((error: unknown) => {
        if (errorKind(error) === 'NOT_CONNECTED') return
        logger.warn('resuming a transfer failed', { xferId, error: toErrorData(error) })
      })
    }
  }

  /** The view changes once the core reports the end of the transfer. */
  async cancel(xferId: string): Promise<void> {
    const view = this.#queue.get(xferId)?.view
    if (!view || isLive(view)) await this.#deps.core.request('xfer.cancel', { xferId })
  }

  /** The saved hosts of an ended or paused transfer whose files are no longer open. */
  closedHosts(xferId: string): HostPlace[] {
    const { src, dst } = this.#queued(xferId).params
    return this.#closedAmong([src, dst].map(({ target }) => placeOf(this.#channels, target)))
  }

  /** The same for an unfinished transfer, of which only the destination is needed to discard it. */
  async closedHostsOfUnfinished(id: string, isDiscarded: boolean): Promise<HostPlace[]> {
    const { src, dst } = await this.#unfinished.get(id)
    if (isDiscarded && (await this.#isLost(dst.place))) return []
    return this.#closedAmong(isDiscarded ? [dst.place] : [src.place, dst.place])
  }

  /** Starts a new transfer that goes on from what an ended one has begun. */
  async retry(xferId: string): Promise<Started> {
    const { view, params, isTemporary } = this.#queued(xferId)
    if (isLive(view)) throw errorWithText('VALIDATION_transferRuns', { id: xferId })
    // What a cancelled one has begun is deleted, perhaps only now.
    const mark = view.status === 'cancelled' ? newMark() : params.mark
    return this.#begin({ ...rebind(this.#channels, params), mark, resume: true }, isTemporary)
  }

  pauseAll(): Promise<XferBulkResult> {
    return inTurn(this.list().filter(isMoving), (xferId) => this.pause(xferId))
  }

  resumeAll(resume = (xferId: string) => this.resume(xferId)): Promise<XferBulkResult> {
    return inTurn(
      this.list().filter(({ status }) => status === 'paused'),
      resume,
    )
  }

  /** Before the profile closes. What nobody could resume later is given up, and the rest pauses. */
  async suspend(): Promise<void> {
    const kept = new Set(this.#unfinished.entries.map(({ id }) => id))
    const cancels = this.#live().map(
      ({ view: { xferId }, params: { mark } }) =>
        !kept.has(mark) && this.#deps.core.request('xfer.cancel', { xferId }, { timeoutMs: END_MS }),
    )
    await Promise.allSettled([...cancels, this.pauseAll()])
  }

  list(): XferView[] {
    return [...this.#queue.values()].map(({ view }) => structuredClone(view)).sort((a, b) => a.startedAt - b.startedAt)
  }

  /** Those that nobody could resume after the next start, because one of their hosts could not be found again. */
  listUnkept(): XferView[] {
    return this.#live()
      .filter(({ params: { src, dst } }) => [src, dst].some(({ target }) => !placeOf(this.#channels, target)))
      .map(({ view }) => structuredClone(view))
  }

  get(xferId: string): XferView | undefined {
    return structuredClone(this.#queue.get(xferId)?.view)
  }

  /** Whether a transfer that has not ended copies through this channel. */
  isUsing(sftpId: string): boolean {
    return this.#live().some(({ params: { src, dst } }) =>
      [src, dst].some(({ target }) => target.kind === 'sftp' && target.sftpId === sftpId),
    )
  }

  onSwept(listener: (count: number) => void): () => void {
    return this.#swept.on(listener)
  }

  clearFinished(): void {
    for (const [xferId, { view }] of this.#queue) if (!isLive(view)) this.#queue.delete(xferId)
  }

  onChange(listener: (view: XferView) => void): () => void {
    return this.#changes.on((view) => listener(structuredClone(view)))
  }

  /** Excludes transfers that are still in the queue, which shows how to go on with them. */
  listUnfinished(): (UnfinishedEntry & { ageDays: number })[] {
    const now = this.#deps.clock()
    const queued = new Set(this.#queue.values().map(({ params }) => params.mark))
    return this.#unfinished.entries
      .filter(({ id, isGivenUp }) => isGivenUp || !queued.has(id))
      .map((entry) => ({ ...structuredClone(entry), ageDays: Math.max(0, Math.floor((now - entry.at) / DAY_MS)) }))
  }

  async resumeUnfinished(id: string): Promise<Started> {
    const entry = await this.#unfinished.get(id)
    const { src, dst, conflict, elsewhere, partPath, since } = entry
    const params = this.#withDefaults({
      src: { target: targetOf(this.#channels, src.place), paths: src.paths },
      dst: { target: targetOf(this.#channels, dst.place), dir: dst.dir },
      conflict,
      resume: true,
    })
    if (partPath === undefined) return this.#begin({ ...params, elsewhere, mark: id, since })
    // Begun by an earlier version, which did not note of what.
    await this.discardUnfinished(id)
    return this.#begin({ ...params, mark: newMark() })
  }

  async discardUnfinished(id: string): Promise<void> {
    const entry = await this.#unfinished.get(id)
    const { src, dst, elsewhere = [], partPath } = entry
    const { core } = this.#deps
    this.#refuseRunning(id)
    if (!(await this.#isLost(dst.place))) {
      const target = targetOf(this.#channels, dst.place)
      const paths = [...writtenPaths(src.paths, target, dst.dir), ...elsewhere]
      if (partPath === undefined) await core.request('xfer.discard', { target, paths, mark: id })
      else await unlessMissing(core.request('fs.remove', { target, path: partPath, recursive: false }))
    }
    this.#unfinished.forget(id)
    await this.#unfinished.saved
  }

  /** Removes what was given up, and what is old. Returns how many entries that were. Never rejects. */
  sweepUnfinished(): Promise<number> {
    return this.#sweeps.run(async () => {
      await this.#unfinished.read
      if (this.#isOver) return 0
      const days = this.#deps.settings()['sftp.unfinishedDays']
      const entries = this.listUnfinished()
      const isOld = ({ ageDays }: { ageDays: number }): boolean => days > 0 && ageDays >= days
      // The clock may have jumped.
      const newest = entries.some(isOld) ? (await this.#deps.settledTime()) - days * DAY_MS : 0
      let count = 0
      for (const { id } of entries.filter((entry) => entry.isGivenUp || (isOld(entry) && entry.at <= newest))) {
        try {
          await this.discardUnfinished(id)
          count++
        } catch (error) {
          // Removed by a later sweep, when its host is connected.
          if (errorKind(error) === 'NOT_CONNECTED') continue
          logger.warn('discarding an old unfinished transfer failed', { id, error: toErrorData(error) })
        }
      }
      if (count > 0) this.#swept.emit(count)
      return count
    })
  }

  /** The person has lost the access to a vault, so what waits for one of its hosts could never go on. */
  async endVault(vaultId: string, error: RpcErrorData): Promise<void> {
    const isIn = ({ target }: Request['src'] | Request['dst']): boolean =>
      target.kind === 'sftp' && this.#channels.isIn(target.sftpId, vaultId)
    const ended = this.#live().filter(({ params: { src, dst } }) => isIn(src) || isIn(dst))
    await Promise.all(ended.map(({ view }) => this.#abandon(view.xferId, true, error)))
  }

  /**
   * Called when the core has crashed. Ends every live transfer, and returns the events that the core would have sent.
   */
  failAll(error: RpcErrorData): Params<'xfer.done'>[] {
    return this.#live().map((queued) => {
      const { view } = queued
      const note = { xferId: view.xferId, status: 'failed', error, skipped: view.skipped, hasRemains: true } as const
      this.#apply(queued, note)
      return note
    })
  }

  follow(newIds: ReadonlyMap<string, string>): void {
    this.#unfinished.follow(newIds)
  }

  /** Resolves when the unfinished transfers are saved and the core has ended them. The core outlives the profile. */
  async dispose(): Promise<void> {
    this.#isOver = true
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe()
    const live = this.#live()
    for (const queued of live) this.#remember(queued)
    await Promise.all([this.#unfinished.saved, ...live.map(({ view }) => this.#abandon(view.xferId, true))])
  }

  async #abandon(xferId: string, keepPart: boolean, error?: RpcErrorData): Promise<void> {
    // Rejects if the transfer or the core has ended meanwhile.
    await this.#deps.core.request('xfer.cancel', { xferId, keepPart, error }, { timeoutMs: END_MS }).catch(() => {})
  }

  #withDefaults({ verify, ...input }: XferInput): Request {
    const settings = this.#deps.settings()
    const isHostToHost = input.src.target.kind === 'sftp' && input.dst.target.kind === 'sftp'
    return {
      ...structuredClone(input),
      conflict: input.conflict ?? settings['sftp.conflictDefault'],
      preserveMode: input.preserveMode ?? true,
      checksum: input.checksum ?? settings['sftp.verifyResumed'],
      ...((verify ?? isHostToHost) && { verify: true }),
      outlivesChannels: this.#canWait(input),
    }
  }

  /** Whether lost channels of the transfer are opened again. */
  #canWait({ src, dst }: Pick<Request, 'src' | 'dst'>): boolean {
    return [src, dst].every(({ target }) => target.kind === 'local' || this.#channels.returns(target.sftpId))
  }

  async #begin(params: Marked, isTemporary?: boolean): Promise<Started> {
    const { core, clock } = this.#deps
    const { mark, resume } = params
    this.#refuseRunning(mark)
    const xferId = newId()
    const view: XferView = {
      xferId,
      totalBytes: 0,
      totalFiles: 0,
      ...this.#endsOf(params),
      status: 'running',
      bytesDone: 0,
      filesDone: 0,
      currentPath: '',
      rateBps: 0,
      etaMs: null,
      skipped: 0,
      ...(params.verify && { verifyAll: true }),
      startedAt: clock(),
    }
    const queued = { view, params, isTemporary, savedAt: 0 }
    this.#queue.set(xferId, queued)
    this.#changes.emit(view)
    // Before it writes anything, since nothing else would tell of that after a crash.
    this.#remember(queued)
    await soonSaved(this.#unfinished.saved)
    try {
      if (this.#isOver) throw internalError('CLOSED', 'The session services have stopped')
      return await core.request('xfer.start', { ...params, xferId })
    } catch (error) {
      this.#queue.delete(xferId)
      if (!resume) this.#unfinished.forget(mark)
      throw error
    }
  }

  #handleNotification(note: Note): void {
    const queued = this.#queue.get(note.xferId)
    if (queued) this.#apply(queued, note)
  }

  #apply(queued: Queued, note: Note): void {
    const { view } = queued
    if (!isLive(view)) return
    if ('status' in note) return this.#end(queued, note)
    const { paused, elsewhere, conflict = queued.params.conflict, since, ...progress } = note
    // Not if the channel was closed on purpose.
    const isCutOff = note.isCutOff === true && this.#canWait(queued.params)
    const params = { ...queued.params, elsewhere, conflict, since }
    const isKnown = isDeepStrictEqual(params, queued.params)
    queued.params = params
    this.#update(view, { ...progress, isCutOff, status: paused ? 'paused' : 'running' })
    if (paused || !isKnown || this.#deps.clock() - queued.savedAt > SAVE_MS) this.#remember(queued)
    // The channel may be open again already.
    if (isCutOff) void this.resumeCutOff()
  }

  #end(queued: Queued, { hasRemains, ...outcome }: Params<'xfer.done'>): void {
    const { view, params } = queued
    const isGivenUp = outcome.status !== 'failed'
    if (hasRemains) this.#remember(queued, isGivenUp)
    else this.#unfinished.forget(params.mark)
    if (hasRemains && isGivenUp) void this.sweepUnfinished()
    const whole = outcome.status === 'ok' && {
      bytesDone: view.totalBytes,
      filesDone: Math.max(view.filesDone, view.totalFiles - outcome.skipped),
    }
    this.#update(view, { ...outcome, ...whole, rateBps: 0, etaMs: null, finishedAt: this.#deps.clock() })
    if (outcome.status === 'ok' && outcome.skipped === 0) this.#forgetArrived(queued)
    for (const { xferId } of endedLongAgo(this.#queue.values().map((other) => other.view))) this.#queue.delete(xferId)
  }

  #update(view: XferView, change: Partial<XferView>): void {
    this.#changes.emit(Object.assign(view, change))
  }

  /** Saves a transfer whose hosts can be found again. */
  #remember(queued: Queued, isGivenUp?: boolean): void {
    const { view, params, isTemporary } = queued
    const { mark, since, src, dst, conflict, elsewhere } = params
    const [from, to] = [src, dst].map(({ target }) => placeOf(this.#channels, target))
    if (isTemporary || !from || !to) return
    queued.savedAt = this.#deps.clock()
    this.#unfinished.put({
      id: mark,
      at: queued.savedAt,
      since,
      src: { place: from, paths: src.paths },
      dst: { place: to, dir: dst.dir },
      conflict,
      elsewhere,
      isGivenUp,
      bytesDone: view.bytesDone,
      totalBytes: view.totalBytes,
    })
  }

  /** Another transfer has brought what earlier ones left unfinished. */
  #forgetArrived({ params: { mark, src, dst } }: Queued): void {
    const [from, to] = [src, dst].map(({ target }) => placeOf(this.#channels, target))
    for (const entry of this.#unfinished.entries) {
      const isSameWay = isSamePlace(entry.src.place, from) && isSamePlace(entry.dst.place, to)
      const isThere = entry.dst.dir === dst.dir && entry.src.paths.every((path) => src.paths.includes(path))
      if (entry.id === mark || this.#isRunning(entry.id) || !isSameWay || !isThere) continue
      this.discardUnfinished(entry.id).catch((error: unknown) => {
        logger.warn('discarding an unfinished transfer failed', { id: entry.id, error: toErrorData(error) })
        // Whoever copied may have closed the channel.
        this.#unfinished.put({ ...entry, isGivenUp: true })
      })
    }
  }

  /** The core withdraws the question when its transfer ends. */
  async #ask(conflict: Params<'xfer.conflict'>, signal: AbortSignal): Promise<Result<'xfer.conflict'>> {
    try {
      const host = this.#queue.get(conflict.xferId)?.view.dst.label
      return await this.#deps.prompts.request('xfer-conflict', { ...conflict, host }, signal)
    } catch (error) {
      if (!signal.aborted) logger.warn('conflict prompt failed', { xferId: conflict.xferId, error: toErrorData(error) })
      return { action: 'cancel', applyToAll: true }
    }
  }

  #closedAmong(places: (Place | undefined)[]): HostPlace[] {
    const hosts = places.filter((place) => place?.kind === 'host')
    return hosts.filter((host, index) => {
      const isFirst = hosts.findIndex((other) => isSamePlace(host, other)) === index
      return isFirst && !this.#channels.liveSftpForHost(host.hostId, host.asRoot)
    })
  }

  /** Whether the host was deleted, or no longer leads to what was begun there. */
  async #isLost(place: Place): Promise<boolean> {
    if (leadsElsewhere(this.#channels, place)) return true
    return place.kind === 'host' && !(await this.#deps.entities.get(place.hostId))
  }

  #live(): Queued[] {
    return [...this.#queue.values()].filter(({ view }) => isLive(view))
  }

  #endsOf({ src, dst }: Request): Pick<XferView, 'src' | 'dst'> {
    const labelOf = ({ target }: { target: FsTarget }): string | undefined =>
      target.kind === 'sftp' ? this.#channels.labelOf(target.sftpId) : undefined
    return { src: { ...src, label: labelOf(src) }, dst: { ...dst, label: labelOf(dst) } }
  }

  #isRunning(mark: string): boolean {
    return this.#live().some(({ params }) => params.mark === mark)
  }

  #refuseRunning(mark: string): void {
    if (this.#isRunning(mark)) throw errorWithText('VALIDATION_transferRuns', { id: mark })
  }

  #queued(id: string): Queued {
    const queued = this.#queue.get(id)
    if (!queued) throw errorWithText('NOT_FOUND_record', { id })
    return queued
  }
}

export function isMoving({ status }: Pick<XferView, 'status'>): boolean {
  return status === 'running' || status === 'queued'
}

async function inTurn(views: readonly XferView[], act: (xferId: string) => Promise<void>): Promise<XferBulkResult> {
  const failures: RpcErrorData[] = []
  for (const { xferId } of views) await act(xferId).catch((error: unknown) => failures.push(toErrorData(error)))
  const [error] = failures
  return { count: views.length - failures.length, failed: failures.length, ...(error && { error }) }
}
