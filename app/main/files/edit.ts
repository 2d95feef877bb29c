import { hash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { EDIT_IN_PLACE_XFER_PREFIX } from '#core-model/files/edit-in-place'
import { errorWithText } from '#core-model/error-text'
import { isVelmarchError, messageOf, unlessMissing } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { zipFolderName } from '#core-model/files/names'
import type { PromptResponse } from '#core-model/connect/prompts'
import { TaskQueue } from '#core-model/task-queue'
import type { FsEntry } from '#core-model/files/fs-entry'
import { unlessCancelled } from '#sessions/connect/cancel'
import { isSameMachine } from '#sessions/connect/machine'
import type { Prompts } from '#sessions/connect/ports'
import type { SftpChannelInfo } from '#sessions/sftp/channels'
import { toIpcError } from '../ipc/errors.ts'
import { fileStamp } from '../profile/paths.ts'
import { type CorePorts, waitForCleanup } from './copying.ts'
import { existingEntry, type RemoteFile, replaceRemote, versionLeftBy, versionOf, versionWith } from './remote-file.ts'
import { noteSent, removeCopy } from './left-copies.ts'
import type { PersonPorts, UnsentEdits } from './unsent-edits.ts'

/** An editor may write a file in several steps. Within this time they count as one save. */
const DEBOUNCE_MS = 300

const logger = createLogger('edit-in-place')

export interface EditPorts extends Pick<CorePorts, 'core'>, PersonPorts {
  /** The open channels, newest last. */
  channels(): SftpChannelInfo[]
  prompts: Prompts
  watch(path: string, onChange: () => void): () => void
  unsent: UnsentEdits
}

interface Opened {
  channel: SftpChannelInfo
  remotePath: string
  /** The working copy, in a folder of its own. */
  tempPath: string
}

/** A remote file that is open in a local program: every save is sent to the host, or else kept and reported. */
export class Edit {
  /** The channel that the file was read through. */
  readonly #origin: SftpChannelInfo
  readonly #id = newId()
  readonly #ports: EditPorts
  readonly #remotePath: string
  readonly #tempPath: string
  readonly #unsentFolder: string
  readonly #onEnd: () => void
  readonly #unwatch: () => void
  readonly #saves = new TaskQueue()
  readonly #life = new AbortController()
  /** Hash of the content that the host is known to have. */
  #sentHash: string | undefined
  /** The version on the host that the working copy was made from, or has replaced. */
  #base: string | undefined
  #autoUpload = false
  /** The version on the host that may be replaced: the person has seen it in a question, or it came from here. */
  #seen: string | undefined
  /** What was last sent, until the host has confirmed it. */
  #unconfirmed: Buffer | undefined
  /** The latest save has not reached the host. */
  #isWaiting = false
  /** Aborted once the person has answered, or a later attempt has begun. */
  #notice: AbortController | undefined
  #timer: NodeJS.Timeout | undefined

  constructor(ports: EditPorts, { channel, remotePath, tempPath }: Opened, onEnd: () => void) {
    this.#origin = channel
    this.#ports = ports
    this.#remotePath = remotePath
    this.#tempPath = tempPath
    this.#unsentFolder = `${fileStamp(Date.now())} ${zipFolderName(channel.label, new Set())} ${this.#id.slice(-6)}`
    this.#onEnd = onEnd
    this.#unwatch = ports.watch(tempPath, () => this.#saveSoon())
  }

  /** The host has this content. Also noted on disk, for the start after a crash. */
  async setSent(bytes: Uint8Array): Promise<void> {
    this.#sentHash = hash('sha256', bytes)
    this.#base = versionWith(bytes)
    await noteSent(dirname(this.#tempPath), { hash: this.#sentHash, folder: this.#unsentFolder })
  }

  /** Sends what has not reached the host, if its files are open again. */
  sendWaiting(): void {
    if (this.#isWaiting && this.#channel()) this.#saveSoon()
  }

  /** Deletes the working copy. Content that has not reached the host is kept elsewhere. */
  async end(): Promise<void> {
    if (!this.#stop()) return
    await waitForCleanup([this.#saves.settled()])
    const { unsent } = this.#ports
    const bytes = await unlessMissing(readFile(this.#tempPath))
    if (bytes && hash('sha256', bytes) === this.#sentHash) await unsent.drop(this.#unsentFolder)
    else if (bytes) await this.#keep(bytes)
    await removeCopy(dirname(this.#tempPath))
  }

  /** Returns whether it was still running. */
  #stop(): boolean {
    if (this.#life.signal.aborted) return false
    this.#life.abort()
    clearTimeout(this.#timer)
    this.#unwatch()
    this.#onEnd()
    return true
  }

  #saveSoon(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      this.#saves.run(() => this.#onSaved()).catch((error: unknown) => this.#onFailure(error))
    }, DEBOUNCE_MS)
  }

  async #onSaved(): Promise<void> {
    const { signal } = this.#life
    if (signal.aborted) return
    this.#isWaiting = false
    if (this.#channel()) this.#notice?.abort()
    // A full local disk must not keep the save from the host.
    await this.#keep(await readFile(this.#tempPath)).catch((error: unknown) => {
      logger.warn('keeping an unsent change failed', { error })
    })
    await this.#findUnconfirmed()
    // Saved again during the last question or upload, whose answer has sent this version, too.
    if (await this.#isOnHost()) return this.#ports.unsent.drop(this.#unsentFolder)
    const action = await unlessCancelled(this.#decide(), signal)
    if (action === 'skip') return
    if (action === 'cancel') {
      this.#stop()
      await this.#ports.unsent.drop(this.#unsentFolder)
      return removeCopy(dirname(this.#tempPath))
    }
    // The connection and the working copy may have changed while the question was open.
    const [file, bytes] = await Promise.all([this.#remoteFile(), readFile(this.#tempPath)])
    if (action === 'keepBoth') {
      // The copy holds this version, or a later one.
      this.#seen = await versionOf(file)
      await file.core.request('fs.duplicate', { target: file.target, path: file.path })
    }
    this.#unconfirmed = bytes
    await replaceRemote(file, bytes, `.velmarch-${this.#id}.tmp`, this.#seen)
    this.#unconfirmed = undefined
    this.#seen = versionWith(bytes)
    await this.#noteSent(bytes)
    // If the edit has ended meanwhile, the folder may hold a later save.
    if (!signal.aborted) await this.#ports.unsent.drop(this.#unsentFolder)
  }

  #noteSent(bytes: Uint8Array): Promise<void> {
    return this.setSent(bytes).catch((error: unknown) => logger.warn('noting an upload failed', { error }))
  }

  /** What a drop has left of our own save is not somebody else's change. */
  async #findUnconfirmed(): Promise<void> {
    const sent = this.#unconfirmed
    const left = sent && (await versionLeftBy(await this.#remoteFile(), sent))
    if (!sent || left === undefined) return
    if (left === versionWith(sent)) await this.#noteSent(sent)
    this.#seen = this.#base = left
  }

  async #isOnHost(): Promise<boolean> {
    const version = versionWith(await readFile(this.#tempPath))
    return version === this.#sentHash && version === (await versionOf(await this.#remoteFile()))
  }

  async #decide(): Promise<PromptResponse<'xfer-conflict'>['action']> {
    let action = this.#autoUpload ? 'replace' : await this.#ask()
    while (action === 'replace' && (await this.#hasUnseenVersion())) action = await this.#ask()
    return action
  }

  /** Whether somebody else has saved, renamed or deleted the file on the host. */
  async #hasUnseenVersion(): Promise<boolean> {
    return (await versionOf(await this.#remoteFile())) !== this.#seen
  }

  async #ask(): Promise<PromptResponse<'xfer-conflict'>['action']> {
    const file = await this.#remoteFile()
    // A save between the two is newer than what counts as seen.
    this.#seen = await versionOf(file)
    const existing = await existingEntry(file)
    const conflict = {
      xferId: EDIT_IN_PLACE_XFER_PREFIX + this.#id,
      host: this.#origin.label,
      path: file.path,
      existing,
      incoming: await localEntry(this.#tempPath),
      changedOnHost: existing !== undefined && this.#seen !== this.#base,
    }
    const { action, applyToAll } = await this.#ports.prompts.request('xfer-conflict', conflict, this.#life.signal)
    this.#autoUpload = action === 'replace' && applyToAll
    return action
  }

  async #onFailure(error: unknown): Promise<void> {
    // Asks again, and shows the new version.
    if (isVelmarchError(error, 'FILE_CHANGED')) return this.#saveSoon()
    const { signal } = this.#life
    logger.warn('edit-in-place upload failed', { path: this.#remotePath, error: messageOf(error) })
    this.#isWaiting = true
    if (signal.aborted || this.#notice?.signal.aborted === false) return
    const notice = (this.#notice = new AbortController())
    const tr = this.#ports.translate()
    const triesAgain = await this.#ports
      .notify({
        title: tr('confirm.notUploaded.title'),
        message: tr('confirm.notUploaded.message', { path: this.#remotePath, host: this.#origin.label }),
        detail: tr('confirm.notUploaded.detail', {
          error: this.#ports.errorText(toIpcError(error)),
          path: this.#tempPath,
        }),
        confirmLabel: tr('confirm.notUploaded.confirm'),
        cancelLabel: tr('confirm.notNow'),
        signal: notice.signal,
      })
      .finally(() => notice.abort())
    if (triesAgain && !signal.aborted) this.#saveSoon()
  }

  /** Its own channel may have closed, with its tab or its connection. Then the newest one to the same files will do. */
  #channel(): SftpChannelInfo | undefined {
    const { sftpId, machine, asRoot } = this.#origin
    const there = this.#ports
      .channels()
      .filter((open) => isSameMachine(open.machine, machine) && open.asRoot === asRoot)
    return there.find((open) => open.sftpId === sftpId) ?? there.at(-1)
  }

  async #remoteFile(): Promise<RemoteFile> {
    const sftpId = this.#channel()?.sftpId
    if (sftpId === undefined) throw errorWithText('NOT_CONNECTED_notOpen')
    return { core: await this.#ports.core(), target: { kind: 'sftp', sftpId }, path: this.#remotePath }
  }

  #keep(bytes: Uint8Array): Promise<void> {
    return this.#ports.unsent.keep(this.#unsentFolder, basename(this.#tempPath), bytes)
  }
}

async function localEntry(path: string): Promise<FsEntry> {
  const { size, mode, mtimeMs } = await stat(path)
  const name = basename(path)
  return { name, path, type: 'file', size, mode, mtime: Math.floor(mtimeMs), hidden: name.startsWith('.') }
}
