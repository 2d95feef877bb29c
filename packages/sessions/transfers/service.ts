import { errorWithText } from '#core-model/error-text'
import type { XferBulkResult, XferView } from '#contract/ipc/views/transfers'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import { endedLongAgo } from '#core-model/files/transfer-queue'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { Params, Result } from '#rpc/methods'
import type { RpcErrorData } from '#rpc/types'
import { errorKind, toErrorData } from '../connect/errors.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { keepNewest } from '../keep-newest.ts'
import { type ChannelLookups, leadsElsewhere, placeOf, rebind, refuseCopyIntoItself, targetOf } from './ends.ts'
import { isSamePlace, type Place, type UnfinishedEntry, UnfinishedList } from './unfinished.ts'

/** The number of transfers whose events may arrive before the response to their start. */
const MAX_EARLY = 256
const DAY_MS = 86_400_000

const logger = createLogger('session-services:transfer')

type Request = Params<'xfer.start'>
type Started = Result<'xfer.start'>
type Note = Params<'xfer.progress'> | Params<'xfer.done'>

/** Omitted fields use the settings. */
export type XferInput = Omit<Request, 'conflict'> &
  Partial<Pick<Request, 'conflict'>> & {
    /** Its target is of no use once the application has ended, so that nobody could resume it. */
    isTemporary?: boolean
  }

interface Queued {
  view: XferView
  params: Request
  isTemporary?: boolean | undefined
  partPath?: string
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
  readonly #early = new Map<string, Note[]>()
  readonly #changes = new Emitter<[XferView]>(logger.warn, 'transfer listener threw')
  readonly #sweeps = new TaskQueue()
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
    return this.#begin(this.#withDefaults(input), { isTemporary })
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
    Object.assign(view, { src, dst })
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
  closedHosts(xferId: string): string[] {
    const { src, dst } = this.#queued(xferId).params
    return this.#closedAmong([src, dst].map(({ target }) => placeOf(this.#channels, target)))
  }

  /** The same for a transfer of which a part file is left. */
  async closedHostsOfUnfinished(id: string): Promise<string[]> {
    const { src, dst } = await this.#unfinished.get(id)
    return this.#closedAmong([src.place, dst.place])
  }

  /** Starts a new transfer that resumes from the part file of an ended one. */
  async retry(xferId: string): Promise<Started> {
    const { view, params, partPath } = this.#queued(xferId)
    if (isLive(view)) {
      throw errorWithText('VALIDATION_transferRuns', { id: xferId })
    }
    return this.#takeOver(xferId, rebind(this.#channels, params), partPath)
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

  clearFinished(): void {
    for (const [xferId, { view }] of this.#queue) if (!isLive(view)) this.#queue.delete(xferId)
  }

  onChange(listener: (view: XferView) => void): () => void {
    return this.#changes.on((view) => listener(structuredClone(view)))
  }

  /** Excludes transfers that are still in the queue, which shows them already. */
  listUnfinished(): (UnfinishedEntry & { ageDays: number })[] {
    const now = this.#deps.clock()
    return this.#unfinished.entries
      .filter(({ id }) => !this.#queue.has(id))
      .map((entry) => ({ ...structuredClone(entry), ageDays: Math.max(0, Math.floor((now - entry.at) / DAY_MS)) }))
  }

  async resumeUnfinished(id: string): Promise<Started> {
    const { src, dst, conflict, partPath } = await this.#unfinished.get(id)
    const params = this.#withDefaults({
      src: { target: targetOf(this.#channels, src.place), paths: src.paths },
      dst: { target: targetOf(this.#channels, dst.place), dir: dst.dir },
      conflict,
    })
    return this.#takeOver(id, params, partPath)
  }

  async discardUnfinished(id: string): Promise<void> {
    const entry = await this.#unfinished.get(id)
    const { partPath, dst } = entry
    // The part file lies where the host no longer leads.
    if (!leadsElsewhere(this.#channels, dst.place)) {
      const target = targetOf(this.#channels, dst.place)
      if (!this.#isPartWanted(entry)) await this.#deps.core.request('xfer.discard', { target, partPath })
    }
    this.#unfinished.forget(id)
    await this.#unfinished.saved
  }

  /** Returns how many old entries were removed. Never rejects. */
  sweepUnfinished(): Promise<number> {
    return this.#sweeps.run(async () => {
      await this.#unfinished.read
      if (this.#isOver) return 0
      const days = this.#deps.settings()['sftp.unfinishedDays']
      const old = this.listUnfinished().filter(({ ageDays }) => days > 0 && ageDays >= days)
      if (old.length === 0) return 0
      // The clock may have jumped.
      const newest = (await this.#deps.settledTime()) - days * DAY_MS
      let count = 0
      for (const { id } of old.filter(({ at }) => at <= newest)) {
        try {
          await this.discardUnfinished(id)
          count++
        } catch (error) {
          // Removed by a later sweep, when its host is connected.
          if (errorKind(error) === 'NOT_CONNECTED') continue
          logger.warn('discarding an old unfinished transfer failed', { id, error: toErrorData(error) })
        }
      }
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
      const { view, partPath } = queued
      const note = { xferId: view.xferId, status: 'failed', error, skipped: view.skipped, partPath } as const
      this.#apply(queued, note)
      return note
    })
  }

  follow(newIds: Readonly<Record<string, string>>): void {
    this.#unfinished.follow(newIds)
  }

  /** Resolves when the unfinished transfers are saved and the core has ended them. The core outlives the profile. */
  async dispose(): Promise<void> {
    this.#isOver = true
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe()
    const live = this.#live()
    this.#remember(live)
    await Promise.all([this.#unfinished.saved, ...live.map(({ view }) => this.#abandon(view.xferId, true))])
  }

  async #abandon(xferId: string, keepPart: boolean, error?: RpcErrorData): Promise<void> {
    // Rejects if the transfer or the core has ended meanwhile.
    await this.#deps.core.request('xfer.cancel', { xferId, keepPart, error }).catch(() => {})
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

  /**
   * The part file is assigned to the new transfer immediately, so that it is not lost if that ends before its first
   * report.
   */
  async #takeOver(oldId: string, params: Request, partPath: string | undefined): Promise<Started> {
    const started = await this.#begin({ ...params, resume: true, partPath }, { partPath })
    this.#unfinished.forget(oldId)
    return started
  }

  async #begin(params: Request, state: Pick<Queued, 'partPath' | 'isTemporary'>): Promise<Started> {
    const { core, clock } = this.#deps
    const started = await core.request('xfer.start', params)
    const { xferId } = started
    if (this.#isOver) {
      // The saved list still refers to the part file that the transfer was to resume from.
      await this.#abandon(xferId, state.partPath !== undefined)
      throw internalError('CLOSED', 'The session services have stopped')
    }
    const view: XferView = {
      ...started,
      src: params.src,
      dst: params.dst,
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
    const queued = { view, params, ...state }
    this.#queue.set(xferId, queued)
    this.#remember([queued])
    this.#changes.emit(view)
    for (const note of this.#early.get(xferId) ?? []) this.#apply(queued, note)
    this.#early.delete(xferId)
    return started
  }

  #handleNotification(note: Note): void {
    const { xferId } = note
    const queued = this.#queue.get(xferId)
    if (queued) this.#apply(queued, note)
    else keepNewest(this.#early.set(xferId, [...(this.#early.get(xferId) ?? []), note]), MAX_EARLY)
  }

  #apply(queued: Queued, note: Note): void {
    const { view } = queued
    if (!isLive(view)) return
    if ('status' in note) return this.#end(queued, note)
    const { paused, partPath, ...progress } = note
    // Not if the channel was closed on purpose.
    const isCutOff = note.isCutOff === true && this.#canWait(queued.params)
    const isNewPart = partPath !== queued.partPath
    queued.partPath = partPath
    this.#update(view, { ...progress, isCutOff, status: paused ? 'paused' : 'running' })
    // Nothing else would tell of it after a crash.
    if (paused || isNewPart) this.#remember([queued])
    // The channel may be open again already.
    if (isCutOff) void this.resumeCutOff()
  }

  #end(queued: Queued, { partPath, ...outcome }: Params<'xfer.done'>): void {
    const { view } = queued
    queued.partPath = partPath
    if (partPath === undefined) this.#unfinished.forget(view.xferId)
    else this.#remember([queued])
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

  /** Saves the transfers that have a part file and whose hosts can be found again. */
  #remember(transfers: readonly Queued[]): void {
    const entries = transfers.flatMap(({ view, params: { src, dst, conflict }, partPath, isTemporary }) => {
      const [from, to] = [src, dst].map(({ target }) => placeOf(this.#channels, target))
      if (partPath === undefined || isTemporary || !from || !to) return []
      const { xferId: id, bytesDone, totalBytes } = view
      return {
        id,
        at: this.#deps.clock(),
        src: { place: from, paths: src.paths },
        dst: { place: to, dir: dst.dir },
        conflict,
        partPath,
        bytesDone,
        totalBytes,
      }
    })
    this.#unfinished.put(entries)
  }

  /** Another transfer has brought what earlier ones left unfinished. */
  #forgetArrived({ view: { xferId }, params: { src, dst } }: Queued): void {
    const [from, to] = [src, dst].map(({ target }) => placeOf(this.#channels, target))
    for (const entry of this.#unfinished.entries) {
      const isSameWay = isSamePlace(entry.src.place, from) && isSamePlace(entry.dst.place, to)
      const isThere = entry.dst.dir === dst.dir && entry.src.paths.every((path) => src.paths.includes(path))
      if (entry.id === xferId || !isSameWay || !isThere) continue
      this.discardUnfinished(entry.id).catch((error: unknown) => {
        logger.warn('discarding an unfinished transfer failed', { id: entry.id, error: toErrorData(error) })
        // Whoever copied may have closed the channel. The part file has usually become the file itself.
        this.#unfinished.forget(entry.id)
      })
    }
  }

  /** A later transfer of the same file uses the same part file, now or when it is resumed. */
  #isPartWanted({ at, dst: { place }, partPath }: UnfinishedEntry): boolean {
    const writes = (live: Queued): boolean =>
      live.partPath === partPath && isSamePlace(place, placeOf(this.#channels, live.params.dst.target))
    const keeps = (other: UnfinishedEntry): boolean =>
      other.at > at && other.partPath === partPath && isSamePlace(place, other.dst.place)
    return this.#live().some(writes) || this.#unfinished.entries.some(keeps)
  }

  /** The core withdraws the question when its transfer ends. */
  async #ask(conflict: Params<'xfer.conflict'>, signal: AbortSignal): Promise<Result<'xfer.conflict'>> {
    try {
      return await this.#deps.prompts.request('xfer-conflict', conflict, signal)
    } catch (error) {
      if (!signal.aborted) logger.warn('conflict prompt failed', { xferId: conflict.xferId, error: toErrorData(error) })
      return { action: 'cancel', applyToAll: true }
    }
  }

  #closedAmong(places: (Place | undefined)[]): string[] {
    const hostIds = places.flatMap((place) => (place?.kind === 'host' ? place.hostId : []))
    return [...new Set(hostIds)].filter((hostId) => !this.#channels.liveSftpForHost(hostId))
  }

  #live(): Queued[] {
    return [...this.#queue.values()].filter(({ view }) => isLive(view))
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
