import { randomBytes } from 'node:crypto'
import { stat, writeFile } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import type { InvokeInput } from '#contract/ipc/invoke'
import type { TerminalUploadEvent } from '#contract/ipc/views/sessions'
import type { SessionProtocol } from '#core-model/connect/session-request'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import {
  planTerminalUpload,
  TERMINAL_PASTE_MAX_BYTES,
  TERMINAL_UPLOAD_MAX_FILES,
  terminalInsertText,
  terminalUploadName,
  terminalUploadTargets,
} from '#core-model/terminal/terminal-upload'
import type { CoreClient } from '#rpc/client'
import type { FsEntry } from '#core-model/files/fs-entry'
import type { FsTarget } from '#rpc/types'
import { toErrorData } from '#sessions/connect/errors'
import { joinPath } from '#sessions/remote-files'
import type { SessionManager } from '#sessions/session/manager'
import type { Session } from '#sessions/session/session'
import { type CorePorts, failureOf, LOCAL, runTransfer, waitForCleanup, withChannel } from './copying.ts'
import { makePrivateFolder, removeFolder } from '../disk/private-folder.ts'

const REFUSALS = {
  empty: 'Nothing to upload.',
  telnet: 'Files cannot be sent over a Telnet session.',
  serial: 'Files cannot be sent over a serial session.',
  tooMany: `To copy more than ${TERMINAL_UPLOAD_MAX_FILES} files, use the file browser.`,
}

const logger = createLogger('terminal-upload')

type Input = InvokeInput<'terminal.upload'>['files'][number]

interface UploadPorts extends CorePorts {
  emit(event: TerminalUploadEvent): void
  tempRoot: string
}

interface Upload {
  sessions: SessionManager
  session: Session
  paths: string[]
  stop: AbortController
  tell: (status: TerminalUploadEvent['status'], more?: Partial<TerminalUploadEvent>) => void
  /** Types the paths and reports the end. */
  finish: (paths: string[]) => void
}

interface UploadDir {
  /** As it was when created. */
  entry: FsEntry
  /** How often each file name was used. An earlier file must stay, because its path was typed. */
  counts: Map<string, number>
}

/** Uploads files that are dropped or pasted on a terminal, and types their paths into its shell. */
export class TerminalUpload {
  readonly #ports: UploadPorts
  /** Each session's upload folder on its host. */
  readonly #dirs = new Map<string, UploadDir>()
  readonly #running = new Map<string, { stop: AbortController; ended?: Promise<void> }>()

  constructor(ports: UploadPorts) {
    this.#ports = ports
  }

  /** Settles once the upload has started. Events report its progress. */
  async start(uploadId: string, sessionId: string, inputs: Input[]): Promise<void> {
    if (this.#running.has(uploadId))
      throw internalError('VALIDATION', 'This upload is already running.', { id: uploadId })
    const stop = new AbortController()
    const staged: string[] = []
    const clearUp = async () => {
      // What cannot be deleted goes with the whole folder when the profile closes.
      await Promise.allSettled(staged.map(removeFolder))
      this.#running.delete(uploadId)
    }
    this.#running.set(uploadId, { stop })
    try {
      const sessions = await this.#ports.sessions()
      const session = sessions.find(sessionId)
      if (!session) throw errorWithText('NOT_FOUND_session', { id: sessionId })
      const kind = acceptedKind(session.request.protocol, inputs)
      const mark = session.line.mark
      const paths: string[] = []
      for (const input of inputs) paths.push('path' in input ? resolve(input.path) : await this.#stage(input, staged))
      refuseUntypable(kind === 'local' ? paths : paths.map((path) => basename(path)))
      const totalBytes = await sizeOfAll(paths)
      const tell: Upload['tell'] = (status, more) => {
        const bytesDone = status === 'ok' ? totalBytes : Math.min(totalBytes, more?.bytesDone ?? 0)
        this.#ports.emit({ uploadId, sessionId, status, files: paths.length, totalBytes, ...more, bytesDone })
      }
      // Only into this session, and only where the person has dropped the files or at an empty prompt.
      const finish: Upload['finish'] = (typed) => {
        const insert = terminalInsertText(typed)
        tell('ok', { insert, typingProblem: session.keyboard.type(() => insert, { mark }) })
      }
      if (kind === 'local') {
        // The staged files stay, because their paths are typed into the terminal.
        this.#running.delete(uploadId)
        return finish(paths)
      }
      const ended = this.#run({ sessions, session, paths, stop, tell, finish }).finally(clearUp)
      this.#running.set(uploadId, { stop, ended })
    } catch (error) {
      await clearUp()
      throw error
    }
  }

  /** Files that have arrived stay on the host. */
  cancel(uploadId: string): void {
    this.#running.get(uploadId)?.stop.abort()
  }

  dispose(): Promise<void> {
    const runs = [...this.#running.values()]
    for (const { stop } of runs) stop.abort()
    return waitForCleanup(runs.flatMap(({ ended }) => ended ?? []))
  }

  /** In a folder of its own, so that it keeps its name even if others have the same. */
  async #stage({ name, data }: { name: string; data: Uint8Array }, staged: string[]): Promise<string> {
    const folder = await makePrivateFolder(this.#ports.tempRoot, 'u-')
    staged.push(folder)
    const path = join(folder, terminalUploadName(name))
    await writeFile(path, data, { mode: 0o600 })
    return path
  }

  async #run(upload: Upload): Promise<void> {
    const { sessions, session, stop, tell, finish } = upload
    tell('running')
    try {
      await withChannel(sessions, sessions.openSftp(session.id), stop.signal, async (target, home) => {
        finish(await copyInto(upload, target, await this.#dirOf(upload, target, home)))
      })
    } catch (error) {
      if (stop.signal.aborted) return tell('cancelled')
      logger.warn('upload into a terminal failed', { error })
      tell('failed', { error: toErrorData(error) })
    }
  }

  async #dirOf({ session }: Upload, target: FsTarget, home: string): Promise<UploadDir> {
    const core = await this.#ports.core()
    const look = async (path: string) => (await core.request('fs.stat', { target, path })).entry
    const kept = this.#dirs.get(session.id)
    if (kept) {
      // The host may have restarted: the folder may be gone, or belong to another user.
      const { path, uid, mode } = kept.entry
      const now = await look(path).catch(() => undefined)
      if (now?.type === 'dir' && now.uid === uid && now.mode === mode) return kept
    } else {
      session.hooks.removed.on(() => this.#dirs.delete(session.id))
    }
    const entry = await look(await makeTerminalUploadDir(core, target, home))
    const made = { entry, counts: new Map() }
    this.#dirs.set(session.id, made)
    return made
  }
}

function acceptedKind(protocol: SessionProtocol, inputs: Input[]): 'local' | 'upload' {
  const files = inputs.map((input) => ({ name: 'path' in input ? input.path : input.name }))
  const plan = planTerminalUpload(protocol, files)
  if (plan.kind === 'refuse') throw internalError('VALIDATION', REFUSALS[plan.reason], { reason: plan.reason })
  if (inputs.some((input) => 'data' in input && input.data.length > TERMINAL_PASTE_MAX_BYTES)) {
    const message = 'This clipboard item is too large to paste as a file. Save it and drop the file instead.'
    throw internalError('FILE_TOO_LARGE', message, { maxBytes: TERMINAL_PASTE_MAX_BYTES })
  }
  return plan.kind
}

/** Quotes do not help: a name with Ctrl-U, a command and a line break would run that command. */
function refuseUntypable(paths: string[]): void {
  if (paths.some((path) => /\p{Cc}/u.test(path)))
    throw internalError('VALIDATION', 'A path with control characters cannot be typed into a terminal.', {
      reason: 'name',
    })
}

/** A file that cannot be read counts as 0 bytes here, and fails when it is copied. */
async function sizeOfAll(paths: string[]): Promise<number> {
  const files = await Promise.allSettled(paths.map((path) => stat(path)))
  return files.reduce((sum, file) => sum + (file.status === 'fulfilled' ? file.value.size : 0), 0)
}

async function makeTerminalUploadDir(core: CoreClient, target: FsTarget, home: string): Promise<string> {
  const name = `velmarch-${randomBytes(6).toString('hex')}`
  const makeIn = async (parent: string) => {
    const path = joinPath(parent, name)
    refuseUntypable([path])
    await core.request('fs.mkdir', { target, path, mode: 0o700 })
    return path
  }
  return makeIn('/tmp').catch(() => makeIn(home))
}

/** One transfer for each target folder. Returns the paths on the host. */
async function copyInto(
  { sessions, paths, stop, tell }: Upload,
  target: FsTarget,
  { entry, counts }: UploadDir,
): Promise<string[]> {
  const names = paths.map((path) => basename(path))
  const targets = terminalUploadTargets(entry.path, names, counts)
  let copied = 0
  for (const [dir, group] of Map.groupBy(paths, (_, index) => targets[index]!.dir)) {
    const end = await runTransfer(
      sessions.transfers,
      { src: { target: LOCAL, paths: group }, dst: { target, dir }, conflict: 'replace' },
      stop.signal,
      ({ bytesDone }) => bytesDone > 0 && tell('running', { bytesDone: copied + bytesDone }),
    )
    // The transfer may also have been cancelled from the list of transfers.
    if (end.status === 'cancelled') stop.abort()
    if (end.status !== 'ok' || stop.signal.aborted) throw failureOf(end)
    copied += end.bytesDone
  }
  return targets.map(({ path }) => path)
}
