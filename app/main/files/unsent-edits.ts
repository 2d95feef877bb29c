import type { AnyError } from '#core-model/error-text'
import { readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import type { Translator } from '#core-model/i18n/messages'
import { createLogger } from '#core-model/logger'
import type { Question } from '../context/options.ts'
import { removeFolder } from '../disk/private-folder.ts'
import { writeWhole } from '../disk/write-whole.ts'

/** Suffix of a folder's name until the person has opened it. */
export const UNSEEN = '.new'

const logger = createLogger('edit-in-place')

export interface PersonPorts {
  notify(notice: Question): Promise<boolean>
  translate(): Translator
  errorText(error: AnyError): string
  openPath(path: string): Promise<void>
}

/**
 * Saved changes that have not reached their host, in a folder for each edit. They are kept apart from the working
 * copies, which are deleted at every start and quit. Only the person deletes them.
 */
export class UnsentEdits {
  readonly #root: string
  readonly #ports: PersonPorts
  /** The folders of this run's edits, which are not announced. */
  readonly #inUse = new Set<string>()
  #notice: Promise<void> | undefined

  constructor(root: string, ports: PersonPorts) {
    this.#root = root
    this.#ports = ports
  }

  keep(folder: string, name: string, bytes: Uint8Array): Promise<void> {
    this.#inUse.add(folder + UNSEEN)
    return writeWhole(join(this.#root, folder + UNSEEN, name), bytes)
  }

  drop(folder: string): Promise<void> {
    return removeFolder(join(this.#root, folder + UNSEEN))
  }

  /** Reports what earlier runs have left, also if the person has put it off before. */
  remind(): void {
    if (this.#notice) return
    this.#notice = this.#announce()
      .catch((error: unknown) => logger.warn('telling of unsent changes failed', { error }))
      .finally(() => (this.#notice = undefined))
  }

  async #announce(): Promise<void> {
    const all = (await unlessMissing(readdir(this.#root))) ?? []
    const folders = all.filter((name) => name.endsWith(UNSEEN) && !this.#inUse.has(name))
    const filesIn = async (folder: string) => {
      // Between the time and the edit's id.
      const host = folder.split(' ').slice(1, -1).join(' ')
      return (await readdir(join(this.#root, folder))).map((name) => (host ? `${host}: ${name}` : name))
    }
    const names = (await Promise.all(folders.map(filesIn))).flat()
    if (names.length === 0) return
    const tr = this.#ports.translate()
    const wantsToSee = await this.#ports.notify({
      title: tr('confirm.notUploaded.title'),
      message: tr('confirm.unsentEdits.message', { names: names.join(', ') }),
      detail: tr('confirm.unsentEdits.detail', { folder: this.#root }),
      confirmLabel: tr('confirm.unsentEdits.confirm'),
      cancelLabel: tr('confirm.unsentEdits.later'),
    })
    if (!wantsToSee) return
    for (const folder of folders)
      await rename(join(this.#root, folder), join(this.#root, folder.slice(0, -UNSEEN.length)))
    await this.#ports.openPath(this.#root)
  }
}
