import { isUtf8 } from 'node:buffer'
import { lstat, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type AnyError, errorWithText } from '#core-model/error-text'
import type { Change } from '#import/ssh-config/edit'
import { editLinkedConfig } from '#import/ssh-config/link/read'
import type { ConfigReader } from '#import/ssh-config/linked'
import type { ProfileContext } from '../context/context.ts'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import { toIpcError } from '../ipc/errors.ts'
import { globFiles, ifMissing } from './glob.ts'
import { IMPORT_TEXT_MAX_BYTES } from './readers.ts'

/** The person's own ~/.ssh/config and the files that it includes. */
export class UserConfigFile implements ConfigReader {
  readonly path: string
  readonly #home: string

  constructor(home: string) {
    this.path = join(home, '.ssh', 'config')
    this.#home = home
  }

  expand(path: string): string {
    return expandHome(path, this.#home)
  }

  async read(path = this.path): Promise<string | null> {
    const file = this.expand(path)
    // Like ssh, which ignores an included folder or device.
    if (file !== this.path && !(await stat(file).catch(ifMissing))?.isFile()) return null
    return (await (file === this.path ? this.#readMain() : readBytes(file)))?.toString() ?? null
  }

  glob(pattern: string): Promise<string[]> {
    return globFiles(this.expand(pattern))
  }

  /**
   * Applies the changes to the current main file. Returns the reason if some or all could not be written; throws only
   * when the file cannot be read.
   */
  async edit(changes: Change[], context: ProfileContext): Promise<AnyError | undefined> {
    const bytes = (await this.#readMain()) ?? Buffer.alloc(0)
    const original = bytes.toString()
    const { text, refusal } = await editLinkedConfig(this.path, original, changes, this)
    if (text === original) return refusal
    if (!isUtf8(bytes)) return errorWithText('SSH_CONFIG_notText', { path: this.path })
    // Applying thousands of changes takes seconds, and the person may have saved the file meanwhile.
    if (((await this.read()) ?? '') !== original) return this.edit(changes, context)
    return this.#write(text, context).then(() => refusal, toIpcError)
  }

  /**
   * A link to an unmounted volume is not the same as a missing file: its hosts would be deleted, and the link replaced.
   */
  async #readMain(): Promise<Buffer | undefined> {
    const bytes = await readBytes(this.path)
    if (bytes || !(await lstat(this.path).catch(ifMissing))?.isSymbolicLink()) return bytes
    throw errorWithText('SSH_CONFIG_lostLink', { path: this.path })
  }

  async #write(text: string, context: ProfileContext): Promise<void> {
    const existing = await stat(this.path).catch(ifMissing)
    await writeChosenFile(context, this.path, text, existing && existing.mode & 0o777)
  }
}

const readBytes = (path: string): Promise<Buffer | undefined> =>
  readChosenFile(path, IMPORT_TEXT_MAX_BYTES).catch(ifMissing)
