import { errorWithText } from '#core-model/error-text'
import type { MoveCopyInput } from '#contract/ipc/views/entities'
import { newId } from '#core-model/ids'
import { type Move, moveEntities, undoMove } from '#services/copy/copy'
import { accountPeople } from '#services/people'
import type { ProfileContext } from '../context/context.ts'

/** Moves records between vaults. The last move can be undone until the application is locked. */
export class Moves {
  readonly #context: ProfileContext
  /** Contains passwords, and so must not outlast a lock. */
  #last: (Move & { id: string }) | undefined

  constructor(context: ProfileContext) {
    this.#context = context
    context.on('locked', () => (this.#last = undefined))
  }

  /** Returns the id for `undo`. */
  async move(input: MoveCopyInput): Promise<string> {
    const { account, entities } = this.#context.app
    const me = await accountPeople(() => account).me()
    const id = newId()
    this.#last = { ...(await moveEntities(entities.by('person'), input, { me })), id }
    return id
  }

  async undo(id: string): Promise<void> {
    const move = this.#last
    if (move?.id !== id) throw errorWithText('NOT_FOUND_move')
    await undoMove(this.#context.app.entities.by('person'), move)
    this.#last = undefined
  }
}
