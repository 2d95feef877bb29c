import { errorWithText } from '#core-model/error-text'
import type { MoveCopyInput } from '#contract/ipc/views/entities'
import { newId } from '#core-model/ids'
import { moveEntities, undoMove } from '#services/copy/copy'
import { undoDeletion } from '#services/records/deletion'
import { accountPeople } from '#services/account/people'
import type { ProfileContext } from '../context/context.ts'

/** The messages that offer to undo something are gone long before there are more. */
const MAX_KEPT = 8
/** Nobody creates so many records again by hand. */
const MANY_RECORDS = 20

/** Deletions, and moves to another vault. The latest can be undone until the application is locked. */
export class UndoableActions {
  readonly #context: ProfileContext
  /** By id. They contain passwords, and so must not outlast a lock. */
  readonly #undos = new Map<string, () => Promise<void>>()

  constructor(context: ProfileContext) {
    this.#context = context
    context.on('locked', () => this.#undos.clear())
  }

  /** Returns the id for `undo`. */
  async move(input: MoveCopyInput): Promise<string> {
    const { account } = this.#context.app
    const me = await accountPeople(() => account).me()
    const move = await moveEntities(this.#entities, input, { me })
    return this.#keep(() => undoMove(this.#entities, move))
  }

  /** Returns the id for `undo`. */
  async delete(ids: readonly string[]): Promise<string> {
    if (ids.length >= MANY_RECORDS) await this.#context.app.snapshots.create('delete', { dedupe: true })
    const deletion = await this.#entities.delete(ids)
    return this.#keep(() => undoDeletion(this.#entities, deletion))
  }

  async undo(id: string): Promise<void> {
    const undo = this.#undos.get(id)
    if (!undo) throw errorWithText('NOT_FOUND_undo')
    await undo()
    this.#undos.delete(id)
  }

  get #entities() {
    return this.#context.app.entities.by('person')
  }

  #keep(undo: () => Promise<void>): string {
    const id = newId()
    // Thousands of records take seconds, in which the application may have been locked.
    if (!this.#context.isLocked()) this.#undos.set(id, undo)
    if (this.#undos.size > MAX_KEPT) this.#undos.delete(this.#undos.keys().next().value!)
    return id
  }
}
