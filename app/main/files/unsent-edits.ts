import type { AnyError } from '#core-model/error-text'
import { readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import type { Translator } from '#core-model/i18n/messages'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { Question } from '../context/options.ts'
import { removeFolder } from '../disk/private-folder.ts'
import { writeWhole } from '../disk/write-whole.ts'

/** Suffix of a folder's name until the person has opened it. */
export const UNSEEN = '.new'

const logger = createLogger('edit-in-place')

export interface PersonPorts {
  confirm(question: Question): Promise<boolean>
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
  /** Folders that are not announced: those of this run's edits, and those that the person has postponed. */
  readonly #inUse = new Set<string>()
  readonly #putOff = new Set<string>()
  readonly #questions = new TaskQueue()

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

  /** Reports what earlier runs have left. A question that closed with its page counted as answered with "Later". */
  remind(): void {
    this.#putOff.clear()
    this.#questions
      .run(() => this.#announce())
      .catch((error: unknown) => logger.warn('telling of unsent changes failed', { error }))
  }

  async #announce(): Promise<void> {
    const all = (await unlessMissing(readdir(this.#root))) ?? []
    const folders = all.filter((name) => name.endsWith(UNSEEN) && !this.#inUse.has(name) && !this.#putOff.has(name))
    const filesIn = async (folder: string) => {
      // Between the time and the edit's id.
      const host = folder.split(' ').slice(1, -1).join(' ')
      return (await readdir(join(this.#root, folder))).map((name) => (host ? `${host}: ${name}` : name))
    }
    const names = (await Promise.all(folders.map(filesIn))).flat()
    if (names.length === 0) return
    for (const folder of folders) this.#putOff.add(folder)
    const tr = this.#ports.translate()
    const wantsToSee = await this.#ports.confirm({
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
