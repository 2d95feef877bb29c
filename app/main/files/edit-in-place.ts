import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import {
  appForExtension,
  extensionOf,
  OS_OPEN_TEXT_EXTENSIONS,
  safeLocalName,
  withAppForExtension,
} from '#core-model/files/edit-in-place'
import { internalError } from '#core-model/errors'
import { EDIT_MAX_BYTES } from '#core-model/files/file-limits'
import { zipFolderName } from '#core-model/files/names'
import { createLogger } from '#core-model/logger'
import { baseNameOf } from '#sessions/remote-files'
import type { SftpChannelInfo } from '#sessions/sftp/channels'
import { Edit, type EditPorts } from './edit.ts'
import { launchApp } from './launch.ts'
import { makePrivateFolder, removeFolder } from '../disk/private-folder.ts'
import { readRemote } from './remote-file.ts'

/** Text to every system, whatever it contains. A crash may leave zero bytes in a log. */
const TEXT_BY_NAME: ReadonlySet<string> = new Set(['log', 'txt'])

/** Desktops look for this within the first bytes: a "#!" line may come before it. */
const LAUNCHER = /^.{0,32}\[Desktop Entry\]/s
/** For Linux, Windows, Java and macOS, a Windows shortcut, and a Java archive. */
const PROGRAM =
  /^(?:\x7fELF|MZ|\xca\xfe\xba\xbe|\xfe\xed\xfa[\xce\xcf]|[\xce\xcf]\xfa\xed\xfe|L\0\0\0\x01\x14\x02\0|PK\x03\x04.{26}META-INF\/)/s
/** The class id in a Windows installer, which otherwise looks like an old Word document. */
const INSTALLER = Buffer.from('84100c0000000000c000000000000046', 'hex')

const logger = createLogger('edit-in-place')

interface EditInPlacePorts extends EditPorts {
  /** The person's choice of program for each file extension. */
  openWith: { get(): Record<string, string>; set(apps: Record<string, string>): Promise<unknown> }
  tempRoot: string
}

/**
 * Opens remote files in local programs. Nothing tells when those have closed, or hold text that is not saved yet, so the
 * working copies last as long as the profile is open, and not only as long as their channels.
 */
export class EditInPlace {
  readonly #ports: EditInPlacePorts
  readonly #edits = new Set<Edit>()

  constructor(ports: EditInPlacePorts) {
    this.#ports = ports
  }

  async open(sftpId: string, path: string, chosen?: { app: string; remember: boolean }): Promise<{ tempPath: string }> {
    const { openWith } = this.#ports
    const name = safeLocalName(baseNameOf(path))
    const ext = extensionOf(name)
    const app = chosen?.app ?? appForExtension(openWith.get(), ext)
    const refused = (what: string) => {
      const message = `Velmarch won't open ${what} with the system default app. Choose an editor with "Open with…".`
      return internalError('OPEN_REFUSED', message, { path, ext })
    }
    if (app === undefined && ext !== '' && !OS_OPEN_TEXT_EXTENSIONS.has(ext)) throw refused(`.${ext} files`)
    const bytes = await this.#read(sftpId, path)
    if (app === undefined && !TEXT_BY_NAME.has(ext) && isProgram(bytes)) throw refused('a program')
    const { edit, tempPath } = await this.#begin(sftpId, path, name, bytes)
    try {
      if (chosen?.remember && ext !== '') await openWith.set(withAppForExtension(openWith.get(), ext, chosen.app))
      await (app === undefined ? this.#ports.openPath(tempPath) : launchApp(app, tempPath)).catch((error: unknown) => {
        throw errorWithText('OPEN_FAILED', { path: tempPath, cause: error })
      })
    } catch (error) {
      await this.#end(edit)
      throw error
    }
    return { tempPath }
  }

  /** Called when a channel has opened. */
  sendWaiting(): void {
    for (const edit of this.#edits) edit.sendWaiting()
  }

  async disposeAll(): Promise<void> {
    await Promise.all([...this.#edits].map((edit) => this.#end(edit)))
  }

  async #end(edit: Edit): Promise<void> {
    await edit.end().catch((error: unknown) => logger.warn('ending an edit failed', { error }))
  }

  async #read(sftpId: string, path: string): Promise<Buffer> {
    const file = { core: await this.#ports.core(), target: { kind: 'sftp', sftpId }, path } as const
    const bytes = await readRemote(file, EDIT_MAX_BYTES)
    if (bytes) return bytes
    throw errorWithText('FILE_TOO_LARGE_edit', { mib: EDIT_MAX_BYTES / 2 ** 20, maxBytes: EDIT_MAX_BYTES })
  }

  async #begin(sftpId: string, path: string, name: string, bytes: Buffer): Promise<{ edit: Edit; tempPath: string }> {
    const channel = this.#openChannel(sftpId)
    // Editors show this name beside the file's. Scripts that start them may not expect a space.
    const hostName = zipFolderName(channel.label, new Set()).replace(/[^\p{L}\p{N}]+/gu, '-')
    const dir = await makePrivateFolder(this.#ports.tempRoot, `${hostName}-`)
    const tempPath = join(dir, name)
    try {
      await writeFile(tempPath, bytes, { mode: 0o600 })
      const opened = { channel, remotePath: path, tempPath }
      const edit: Edit = new Edit(this.#ports, opened, () => this.#edits.delete(edit))
      this.#edits.add(edit)
      await edit.setSent(bytes)
      return { edit, tempPath }
    } catch (error) {
      await removeFolder(dir)
      throw error
    }
  }

  #openChannel(sftpId: string): SftpChannelInfo {
    const channel = this.#ports.channels().find((open) => open.sftpId === sftpId)
    if (!channel) throw errorWithText('NOT_CONNECTED_files', { sftpId })
    return channel
  }
}

/**
 * Whether systems may run this. Where the name does not tell them the type, as with "nginx.conf" or ".bashrc", they look
 * at the content. Scripts open in an editor, since the copy is not executable.
 */
function isProgram(bytes: Buffer): boolean {
  const start = bytes.toString('latin1', 0, 64)
  return LAUNCHER.test(start) || (bytes.includes(0) && (PROGRAM.test(start) || bytes.includes(INSTALLER)))
}
