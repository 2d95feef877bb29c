import { setTimeout as delay } from 'node:timers/promises'
import pLimit from 'p-limit'
import { newId } from '#core-model/ids'
import { RpcError, toRpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { JsonRpcPeer } from '#rpc/peer'
import type { ConflictPolicy, FsTarget } from '#rpc/types'
import { describe } from '../files/entries.ts'
import type { FilesOf } from '../files/files.ts'
import { Copy } from './copy.ts'
import type { OnClash } from './places.ts'
import type { Ends } from './plan.ts'
import { isFull } from './put-in-place.ts'

/** Each report goes to every window. */
const PROGRESS_MS = 250
/** The rate is measured over the last three seconds. */
const RATE_REPORTS = 12
/** A host that no longer responds must not keep a cancelled transfer alive. */
const CANCEL_MS = 3000

/** A copy that the application can control. Reports its progress. */
export class Transfer {
  readonly xferId: string
  readonly #app: JsonRpcPeer
  readonly #filesOf: FilesOf
  #targets: Record<keyof Ends, FsTarget>
  readonly #outlivesChannels: boolean
  #isCutOff = false
  readonly #copy: Copy
  readonly #onEnd: () => void
  readonly #ended = new AbortController()
  /** Stops the current pass over the items; aborted while the transfer is paused. */
  #halt = new AbortController()
  #pass: Promise<void> = Promise.resolve()
  /** For files that are newer than the copy. Until somebody has decided, none is replaced without a question. */
  #newerPolicy: ConflictPolicy | undefined
  /** One question at a time, since an answer may apply to all later ones. */
  readonly #inTurn = pLimit(1)
  #timer: NodeJS.Timeout | undefined
  #samples: { at: number; bytes: number }[] = []

  constructor(app: JsonRpcPeer, filesOf: FilesOf, request: Params<'xfer.start'>, onEnd: () => void) {
    this.#app = app
    this.#filesOf = filesOf
    const { src, dst, xferId = newId(), outlivesChannels = false, ...options } = request
    this.xferId = xferId
    this.#targets = { src: src.target, dst: dst.target }
    this.#outlivesChannels = outlivesChannels
    const sources = src.paths.map((path) => ({ path }))
    // A retry needs this, and the application may be killed a moment later.
    const onSince = (): void => this.#report()
    this.#copy = new Copy(this.#ends(), { ...options, sources, dir: dst.dir }, this.#onClash, onSince)
    this.#onEnd = onEnd
    this.#start()
  }

  pause(): void {
    if (this.#halt.signal.aborted) return
    this.#halt.abort()
    clearInterval(this.#timer)
    this.#report()
  }

  /** `targets` has new channels that replace closed ones. */
  resume(targets: { [End in keyof Ends]?: FsTarget | undefined }): void {
    if (!this.#halt.signal.aborted || this.#ended.signal.aborted) return
    this.#targets = { src: targets.src ?? this.#targets.src, dst: targets.dst ?? this.#targets.dst }
    this.#start(this.#ends())
  }

  async cancel({ keepPart, error }: Omit<Params<'xfer.cancel'>, 'xferId'> = {}): Promise<void> {
    if (this.#ended.signal.aborted) return
    const cancelled = new RpcError('TRANSFER_CANCELLED', 'The transfer was cancelled')
    this.#stop(cancelled)
    const ended = this.#pass.then(() => (keepPart ? undefined : this.#copy.discardParts()))
    if (!keepPart) await Promise.race([ended, delay(CANCEL_MS)])
    if (this.#copy.isRewriting) await ended
    const failure = error ?? this.#copy.incomplete?.toData()
    // The last file could no longer be stopped.
    if (!failure && !this.#copy.failure && this.#copy.isDone) return this.#finish({ status: 'ok' })
    this.#finish({ status: failure ? 'failed' : 'cancelled', error: failure ?? cancelled.toData() })
  }

  /** Throws if a channel has closed. */
  #ends(): Ends {
    return { src: this.#filesOf(this.#targets.src), dst: this.#filesOf(this.#targets.dst) }
  }

  #hasChannels(): boolean {
    try {
      return this.#ends() !== undefined
    } catch {
      return false
    }
  }

  #start(ends?: Ends): void {
    this.#isCutOff = false
    this.#halt = new AbortController()
    const { signal } = this.#halt
    this.#samples = [{ at: performance.now(), bytes: this.#copy.bytesMoved }]
    this.#timer = setInterval(() => this.#report(), PROGRESS_MS)
    this.#pass = this.#pass.then(async () => {
      if (ends) this.#copy.ends = ends
      try {
        await this.#copy.run(signal)
      } catch (error) {
        // A channel that closes during a pause is not a failure either: the transfer resumes with another one.
        if (signal.aborted) return this.#report()
        if (!this.#outlivesChannels || this.#hasChannels()) return this.#fail(toRpcError(error))
        this.#isCutOff = true
        return this.pause()
      }
      if (this.#ended.signal.aborted) return
      this.#report()
      this.#stop()
      const { failure, verified } = this.#copy
      this.#finish(failure ? { status: 'failed', error: failure.toData() } : { status: 'ok', verified })
    })
  }

  async #fail(error: RpcError): Promise<void> {
    this.#report()
    this.#stop(error)
    // A disk that has run full may stop everything else on its machine.
    if (isFull(error)) await this.#copy.discardParts()
    const isOfFiles = /^(?:SFTP|TRANSFER)_/.test(error.kind)
    const reported = isOfFiles ? error : new RpcError('TRANSFER_FAILED', error.message, { cause: error.toData() })
    this.#finish({ status: 'failed', error: reported.toData() })
  }

  #stop(reason?: RpcError): void {
    this.#ended.abort(reason)
    this.#halt.abort(reason)
    clearInterval(this.#timer)
  }

  #finish(outcome: Omit<Params<'xfer.done'>, 'xferId' | 'skipped' | 'leftOut' | 'mixed' | 'hasRemains'>): void {
    this.#onEnd()
    const { skipped, leftOut, mixed, hasRemains } = this.#copy
    this.#app.notify('xfer.done', {
      xferId: this.xferId,
      skipped,
      ...(leftOut.count > 0 && { leftOut }),
      ...(mixed.length > 0 && { mixed }),
      ...(hasRemains && { hasRemains }),
      ...outcome,
    })
  }

  #report(): void {
    if (this.#ended.signal.aborted) return
    const { bytesDone, bytesMoved, filesDone, currentPath, places, plan } = this.#copy
    const { conflict, since, elsewhere } = places
    const isPaused = this.#halt.signal.aborted
    const at = performance.now()
    this.#samples = [...this.#samples.slice(-RATE_REPORTS), { at, bytes: bytesMoved }]
    const first = this.#samples[0]!
    const rateBps = isPaused ? 0 : Math.round((1000 * (bytesMoved - first.bytes)) / Math.max(1, at - first.at))
    // A file may have grown since it was counted.
    const totalBytes = Math.max(plan.totalBytes, bytesDone)
    // Nobody knows how long a person takes to answer.
    const isEstimable = rateBps > 0 && plan.isComplete && this.#inTurn.activeCount === 0
    const etaMs = isEstimable ? Math.round((1000 * (totalBytes - bytesDone)) / rateBps) : null
    const { xferId } = this
    const { totalFiles } = plan
    this.#app.notify('xfer.progress', {
      xferId,
      bytesDone,
      totalBytes,
      filesDone,
      totalFiles,
      currentPath,
      rateBps,
      etaMs,
      conflict,
      since,
      ...(elsewhere.size > 0 && { elsewhere: [...elsewhere] }),
      ...(isPaused && { paused: true }),
      ...(this.#isCutOff && { isCutOff: true }),
    })
  }

  readonly #onClash: OnClash = (item, path, existing, isNewer) =>
    this.#inTurn(() => {
      const { conflict } = this.#copy.places
      const policy = (isNewer && this.#newerPolicy) || (isNewer && conflict === 'replace' ? 'ask' : conflict)
      return policy === 'ask' ? this.#ask(item, path, existing, isNewer) : policy
    })

  readonly #ask: OnClash = async ({ from, facts }, path, present, isNewer) => {
    const { src, dst } = this.#copy.ends
    const { signal } = this.#ended
    const [existing, incoming] = await Promise.all([describe(dst, path, present), describe(src, from, facts)])
    const question = { xferId: this.xferId, path, existing, incoming }
    const { action, applyToAll } = await this.#app.request('xfer.conflict', question, { signal })
    if (action === 'cancel') {
      void this.cancel()
      throw signal.reason
    }
    if (applyToAll && isNewer) this.#newerPolicy = action
    else if (applyToAll) this.#copy.places.conflict = action
    return action
  }
}
