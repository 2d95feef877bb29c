/*
 * Sends one readable local file to a folder on several hosts and keeps a job per push, found again
 * later by its push id. Starting a push checks the file, prepares the hosts and registers the job,
 * which calls back to upload to a given host. Each upload reports to its job, and views go out
 * through the `emit` port. The callback holds the file's size and time from the start, so a host
 * tried again later is held to the same version.
 */
import type { Stats } from 'node:fs'
import { access, constants, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { PushView } from '#contract/ipc/views/fleet'
import { errorWithText } from '#core-model/error-text'
import { newId } from '#core-model/ids'
import type { UnendedRun } from '../fleet/cut-short.ts'
import { FleetJob, type FleetPorts, waitingHosts } from '../fleet/job.ts'
import { failureOf, LOCAL, remotePathFor, runTransfer, waitForCleanup, withChannel } from './copying.ts'

const PUSH_PARALLEL = 4
/** Each can be run again on the hosts that failed. */
const ENDED_JOBS = 20

type PushRequest = Pick<PushView, 'localPath' | 'remoteDir' | 'conflict'> & { hostIds: string[] }

/** Sends one local file to many hosts. */
export class FilePush {
  readonly #ports: FleetPorts<PushView>
  readonly #jobs = new Map<string, FleetJob<PushView>>()

  constructor(ports: FleetPorts<PushView>) {
    this.#ports = ports
  }

  async start({ localPath, remoteDir, conflict, hostIds }: PushRequest): Promise<PushView> {
    // Comes first, so that an unreadable path rejects the call before any host is looked up or job
    // registered.
    const file = await readableFile(localPath)
    const hosts = await waitingHosts(this.#ports, hostIds, { bytesDone: 0, totalBytes: file.size })
    const pushId = newId()
    const fileName = basename(localPath)
    // The written type keeps inference from going in a circle, as `perform` mentions `job` inside
    // its own initializer.
    const job: FleetJob<PushView> = new FleetJob<PushView>(
      { pushId, fileName, localPath, remoteDir, conflict, hosts, running: true, startedAt: Date.now() },
      {
        fresh: { bytesDone: 0 },
        parallel: PUSH_PARALLEL,
        emit: (view) => this.#ports.emit(view),
        perform: (host, signal) => this.#upload(job, host, file, signal),
      },
    )
    this.#jobs.set(pushId, job)
    const ended = [...this.#jobs].filter(([, { view }]) => !view.running && view.pushId !== pushId)
    // A Map keeps insertion order, so the front holds the oldest. With 23 ended jobs, `slice(0,
    // -20)` gives the first 3; with 20 or fewer it gives none.
    for (const [oldest] of ended.slice(0, -ENDED_JOBS)) this.#jobs.delete(oldest)
    return job.start()
  }

  retry(pushId: string, hostIds?: string[]): PushView {
    return this.#job(pushId).retry(hostIds)
  }

  cancel(pushId: string): void {
    this.#job(pushId).cancel()
  }

  unended(): UnendedRun[] {
    return [...this.#jobs.values()].flatMap((job) => job.unended(job.view.fileName))
  }

  /** The oldest first. */
  list(): PushView[] {
    return [...this.#jobs.values()].map(({ view }) => structuredClone(view))
  }

  dispose(): Promise<void> {
    return waitForCleanup([...this.#jobs.values()].map((job) => job.dispose()))
  }

  /**
   * Sets no failed status itself: whatever goes wrong rejects the promise, for the job to deal
   * with.
   */
  async #upload(
    job: FleetJob<PushView>,
    host: PushView['hosts'][number],
    file: Stats,
    signal: AbortSignal,
  ): Promise<void> {
    const { pushId, localPath, fileName, remoteDir, conflict } = job.view
    /** All hosts get the same version, or the push says so. */
    const assertUnchanged = async (): Promise<void> => {
      // Both are compared, since an edit may keep the length and change only the time.
      const { size, mtimeMs } = await stat(localPath)
      if (size !== file.size || mtimeMs !== file.mtimeMs) throw errorWithText('FILE_CHANGED', { path: fileName })
    }
    const [core, sessions] = await Promise.all([this.#ports.core(), this.#ports.sessions()])
    const opening = sessions.sftps.openFor({ hostId: host.hostId }, { jobId: pushId, signal })
    await withChannel(sessions, opening, signal, async (target, home) => {
      const dir = remotePathFor(remoteDir, home)
      // The folder must exist: the transfer would create it, so that a mistyped name would succeed on every host.
      await core.request('fs.stat', { target, path: dir, follow: true })
      // Opening the channel may have taken a while, so the file is compared right before its bytes
      // are read.
      await assertUnchanged()
      job.update(host, { status: 'uploading' })
      // A reported total of 0 does not overwrite the size that the host already shows.
      const end = await runTransfer(
        sessions.transfers,
        { src: { target: LOCAL, paths: [localPath] }, dst: { target, dir }, conflict },
        signal,
        ({ bytesDone, totalBytes }) => job.update(host, { bytesDone, totalBytes: totalBytes || host.totalBytes }),
      )
      if (end.status !== 'ok') throw failureOf(end)
      const { skipped, totalBytes } = end
      // The file may also change while it is being copied. A skipped host is exempt.
      if (!skipped) await assertUnchanged()
      // For a total of 500, a skipped host ends at 0 of 500 and a finished one at 500 of 500.
      job.update(host, { status: skipped ? 'skipped' : 'done', bytesDone: skipped ? 0 : totalBytes, totalBytes })
    })
  }

  /**
   * Ended jobs beyond the limit are gone from the map, so their ids fail here too.
   */
  #job(pushId: string): FleetJob<PushView> {
    const job = this.#jobs.get(pushId)
    if (!job) throw errorWithText('NOT_FOUND_record', { id: pushId })
    return job
  }
}

/**
 * A missing file, one without read permission and a folder all give the same error. `stat` follows
 * links, so a link to a file passes.
 */
async function readableFile(path: string): Promise<Stats> {
  const file = await access(path, constants.R_OK).then(
    () => stat(path),
    () => undefined,
  )
  if (!file?.isFile()) throw errorWithText('VALIDATION_unreadable', { path })
  return file
}
