/*
 * Copies one remote path from several hosts into a private temporary folder, one subfolder per
 * host, and then packs the copies into a single zip. `start` registers a pull and hands its hosts
 * to a FleetJob, which calls back for each download and for the archive at the end. The rows in
 * the job's view are the shared state: a download sets their status, and the archive takes those
 * that are done. Copies outlive the run, so the pull has to be forgotten or disposed of before its
 * folder goes.
 */
import { lstat, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { PullView } from '#contract/ipc/views/fleet'
import { errorWithText } from '#core-model/error-text'
import { internalError, VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { zipFolderName } from '#core-model/files/names'
import { throwIfCancelled } from '#sessions/connect/cancel'
import { toErrorData } from '#sessions/connect/errors'
import type { UnendedRun } from '../fleet/cut-short.ts'
import { FleetJob, type FleetPorts, waitingHosts } from '../fleet/job.ts'
import { failureOf, LOCAL, remotePathFor, runTransfer, waitForCleanup, withChannel } from './copying.ts'
import { makePrivateFolder, removeFolder } from '../disk/private-folder.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import { ZipWriter } from './zip.ts'

const PULL_PARALLEL = 3

type PullRequest = Pick<PullView, 'remotePath' | 'capBytes' | 'zipPath'> & { hostIds: string[] }
type Host = PullView['hosts'][number]

interface PullPorts extends FleetPorts<PullView> {
  /** Emptied whenever the profile opens, since a crash leaves copies behind. */
  tempRoot: string
}

interface Pull {
  /** The page that started it, and alone can retry or forget it. */
  owner: number
  job: FleetJob<PullView>
  /** The copies stay here until the pull is forgotten, because a retry writes the whole archive again. */
  dir: string
  /** The name of each host's folder, both in `dir` and in the archive. */
  folders: Map<Host, string>
}

interface Copy {
  /**
   * The path inside the archive, with "/" on every platform, while `path` belongs to this
   * computer.
   */
  name: string
  path: string
  size: number
  mtimeMs: number
}

/** Fetches the same file from many hosts into one archive. */
export class FilePull {
  readonly #ports: PullPorts
  /**
   * Ended pulls stay here too, until they are forgotten, so that a retry finds their copies.
   */
  readonly #pulls = new Map<string, Pull>()

  constructor(ports: PullPorts) {
    this.#ports = ports
  }

  async start({ hostIds, capBytes, zipPath, ...request }: PullRequest, owner: number): Promise<PullView> {
    if (hostIds.length === 0) throw internalError('VALIDATION', 'No hosts to pull from')
    const remotePath = request.remotePath.trim()
    const fileName = remotePath.split('/').at(-1)!
    // The name becomes part of a local path and of an archive entry. Refused are an empty name, as
    // from "/etc/", then "." and "..", and names with a backslash or NUL.
    if (/^\.{0,2}$|[\\\0]/.test(fileName)) throw errorWithText('VALIDATION_notAFolder')
    const hosts = await waitingHosts(this.#ports, hostIds, { bytesDone: 0, totalBytes: 0 })
    // Made after the labels are known, so a failure there leaves no folder behind.
    const dir = await makePrivateFolder(this.#ports.tempRoot, 'p-')
    const pullId = newId()
    const job = new FleetJob<PullView>(
      { pullId, fileName, remotePath, capBytes, zipPath, hosts, running: true, zip: 'waiting', startedAt: Date.now() },
      {
        fresh: { bytesDone: 0 },
        parallel: PULL_PARALLEL,
        emit: (view) => this.#ports.emit(view),
        // `pull` is declared further down, which works because these callbacks run only after
        // `job.start()`. Called from within the constructor, they would throw.
        perform: (host, signal) => this.#download(pull, host, signal),
        finish: (signal) => writeArchive(this.#ports, pull, signal),
      },
    )
    const pull: Pull = { owner, job, dir, folders: foldersOf(hosts) }
    this.#pulls.set(pullId, pull)
    return job.start()
  }

  retry(pullId: string, hostIds?: string[]): PullView {
    const job = this.#job(pullId)
    // A running pull keeps the state of its archive; only an ended one is set back before the job
    // is asked to retry.
    if (!job.view.running) {
      job.view.zip = 'waiting'
      delete job.view.zipError
    }
    return job.retry(hostIds)
  }

  /** The hosts that are done still go into the archive. */
  cancel(pullId: string): void {
    this.#job(pullId).cancel()
  }

  unended(): UnendedRun[] {
    return [...this.#pulls.values()].flatMap(({ job }) => job.unended(job.view.fileName))
  }

  list(): PullView[] {
    // Copies, because the jobs go on changing their own views.
    return [...this.#pulls.values()].map(({ job }) => structuredClone(job.view))
  }

  /** Ignored while the pull runs. */
  async forget(pullId: string): Promise<void> {
    const pull = this.#pulls.get(pullId)
    if (!pull || pull.job.view.running) return
    // Removed before the folder is deleted, so that no retry can find the pull and download into a
    // folder that is disappearing.
    this.#pulls.delete(pullId)
    await removeFolder(pull.dir)
  }

  /** Its pulls go on to the end. */
  forgetOwner(pageId: number): void {
    // Waits for the run to end, since `forget` would ignore a running pull.
    for (const [pullId, { owner, job }] of this.#pulls)
      if (owner === pageId)
        void job.ended
          .then(() => this.forget(pullId))
          // What is left is deleted when the profile closes.
          .catch(() => {})
  }

  async dispose(): Promise<void> {
    const pulls = [...this.#pulls.values()]
    // Cleared first, so that later calls find no pull. The folders follow after the wait for the
    // jobs, because a running download would still write into them.
    this.#pulls.clear()
    await waitForCleanup(pulls.map(({ job }) => job.dispose()))
    await Promise.all(pulls.map(({ dir }) => removeFolder(dir)))
  }

  async #download(pull: Pull, host: Host, signal: AbortSignal): Promise<void> {
    const { job } = pull
    const { pullId, remotePath, fileName, capBytes } = job.view
    // Found by the row object itself, not by host id. The job must therefore pass the same objects
    // that `foldersOf` was given; a clone would have no folder.
    const dir = join(pull.dir, pull.folders.get(host)!)
    const [core, sessions] = await Promise.all([this.#ports.core(), this.#ports.sessions()])
    const opening = sessions.sftps.openFor({ hostId: host.hostId }, { jobId: pullId, signal })
    await withChannel(sessions, opening, signal, async (target, home) => {
      const path = remotePathFor(remotePath, home)
      const { entry } = await core.request('fs.stat', { target, path, follow: true })
      if (entry.type !== 'file') throw notAFile(path)
      // An outcome of its own, not an error. With a cap of 100 bytes, a file of 100 is fetched and
      // one of 101 is not.
      if (entry.size > capBytes) return job.update(host, { status: 'too-large', totalBytes: entry.size })
      // An earlier attempt may have left a whole or partial copy here.
      await removeFolder(dir)
      job.update(host, { status: 'downloading', totalBytes: entry.size })
      // The file may grow after the stat, so the cap is also watched during the transfer. A
      // separate controller tells this stop from a cancelled run.
      const overCap = new AbortController()
      const end = await runTransfer(
        sessions.transfers,
        { src: { target, paths: [path] }, dst: { target: LOCAL, dir }, conflict: 'replace', isTemporary: true },
        AbortSignal.any([signal, overCap.signal]),
        ({ bytesDone }) => {
          job.update(host, { bytesDone })
          if (bytesDone > capBytes) overCap.abort()
        },
      )
      // Comes before the check of `end.status`, because a transfer stopped by the cap would
      // otherwise count as failed.
      if (overCap.signal.aborted) {
        await removeFolder(dir)
        // The full size is unknown after the stop, so the bytes counted so far stand in for the
        // total.
        return job.update(host, { status: 'too-large', totalBytes: host.bytesDone })
      }
      if (end.status !== 'ok') throw failureOf(end)
      // The transfer asked the host again. If the host now reported a link, the archive would contain a file of this
      // computer.
      if (!(await lstat(join(dir, fileName))).isFile()) throw notAFile(path)
      // Set to the total, whatever the last progress report said, so that the row ends complete.
      job.update(host, { status: 'done', bytesDone: entry.size })
    })
  }

  #job(pullId: string): FleetJob<PullView> {
    const pull = this.#pulls.get(pullId)
    if (!pull) throw errorWithText('NOT_FOUND_record', { id: pullId })
    return pull.job
  }
}

function notAFile(path: string): VelmarchError {
  return errorWithText('NOT_A_FILE', { path })
}

/**
 * Hosts may share a label, so each name is chosen with the earlier ones in view. They are
 * remembered in lower case, because "Web" and "web" would be one folder on a disk that ignores
 * case.
 */
function foldersOf(hosts: Host[]): Map<Host, string> {
  const taken = new Set<string>()
  return new Map(
    hosts.map((host) => {
      const name = zipFolderName(host.label, taken)
      taken.add(name.toLowerCase())
      return [host, name]
    }),
  )
}

/** An existing archive stays until the new one is complete. Never fails: the view reports errors. */
async function writeArchive(ports: PullPorts, pull: Pull, signal: AbortSignal): Promise<void> {
  const { view } = pull.job
  const copies = await copiesOf(pull)
  view.zip = copies.length === 0 ? 'empty' : 'writing'
  if (copies.length === 0 || signal.aborted) return
  // `zip` was set on the view directly, so windows hear of "writing" only through this report.
  pull.job.report()
  try {
    // The archive is produced while it is written, so an unreadable copy, an archive that grows
    // too large and an abort all surface here and end as "failed".
    await writeChosenFile(ports, view.zipPath, archiveOf(copies, signal))
    view.zip = 'written'
  } catch (error) {
    view.zip = 'failed'
    view.zipError = toErrorData(error)
  }
}

/**
 * Goes through all hosts of the pull, not just those of the last run, so a retry of one host still
 * packs the copies fetched before.
 */
async function copiesOf({ job, dir, folders }: Pull): Promise<Copy[]> {
  const copies: Copy[] = []
  const { fileName, capBytes } = job.view
  for (const [host, folder] of folders) {
    if (host.status !== 'done') continue
    const path = join(dir, folder, fileName)
    try {
      const { size, mtimeMs } = await stat(path)
      // Measured again on the disk, since progress reports may have missed the last bytes. A copy
      // over the cap, or one that cannot be found, changes its own row and leaves the others in
      // the archive.
      if (size > capBytes) job.update(host, { status: 'too-large', totalBytes: size })
      else copies.push({ name: `${folder}/${fileName}`, path, size, mtimeMs })
    } catch (error) {
      job.update(host, { status: 'failed', error: toErrorData(error) })
    }
  }
  return copies
}

async function* archiveOf(copies: Copy[], signal: AbortSignal): AsyncIterable<Buffer> {
  const zip = new ZipWriter()
  for (const { name, path, size, mtimeMs } of copies) {
    // One copy that does not fit fails the whole archive; none is left out silently.
    if (!zip.fits(size)) throw errorWithText('ZIP_TOO_LARGE')
    for await (const piece of zip.add(name, path, mtimeMs)) {
      // Checked for each piece, so an abort takes effect in the middle of a large copy too.
      throwIfCancelled(signal)
      yield piece
    }
  }
  // A zip ends with the directory of its entries, which is complete only after the last copy.
  yield zip.close()
}
