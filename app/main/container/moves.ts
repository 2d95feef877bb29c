import { errorWithText } from '#core-model/error-text'
import type { MoveCopyInput } from '#contract/ipc/views/entities'
import { newId } from '#core-model/ids'
import { type Move, moveEntities, undoMove } from '#services/copy/copy'
import type { ProfileContext } from '../context/context.ts'
import { profileDeps } from './session-deps.ts'

/** Moves records between vaults. The last move can be undone until the application is locked. */
export class Moves {
  readonly #context: ProfileContext
  readonly #deps: ReturnType<typeof profileDeps>
  /** Contains passwords, and so must not outlast a lock. */
  #last: (Move & { id: string }) | undefined

  constructor(context: ProfileContext) {
    this.#context = context
    this.#deps = profileDeps(() => context.app)
    context.on('locked', () => (this.#last = undefined))
  }

  /** Returns the id for `undo`. */
  async move(input: MoveCopyInput): Promise<string> {
    const me = await this.#deps.people.me()
    const id = newId()
    this.#last = { ...(await moveEntities(this.#context.app.entities.by('person'), input, { me })), id }
    return id
  }

  async undo(id: string): Promise<void> {
    const move = this.#last
    if (move?.id !== id) throw errorWithText('NOT_FOUND_move')
    await undoMove(this.#context.app.entities.by('person'), move)
    this.#last = undefined
  }
}
