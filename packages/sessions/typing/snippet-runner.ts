import { keysOf } from '#core-model/snippets/script-keys'
import { builtinsIn, renderSnippet, type SnippetBuiltins, withLoginShell } from '#core-model/snippets/snippet-template'
import type { SessionManager } from '../session/manager.ts'
import type { Typist } from './typist.ts'

export interface FilledScript {
  script: string
  values?: Readonly<Record<string, string>>
  /** Built-in variables of the session's host. The login shell is determined here. */
  builtins?: SnippetBuiltins
}

/** Types snippets into terminals. */
export class SnippetRunner {
  readonly #sessions: SessionManager

  constructor(sessions: SessionManager) {
    this.#sessions = sessions
  }

  async run(typist: Typist, snippet: FilledScript): Promise<void> {
    const text = await this.#render(typist, snippet)
    await typist.type((takesPaste) => `${keysOf(text, takesPaste, '\r')}\r`)
  }

  /** Pastes the snippet without running any of its lines. */
  async paste(typist: Typist, snippet: FilledScript): Promise<void> {
    const text = await this.#render(typist, snippet)
    await typist.type((takesPaste) => keysOf(text, takesPaste, ' '))
  }

  async #render({ sessionId }: Typist, { script, values = {}, builtins = {} }: FilledScript): Promise<string> {
    const login = builtinsIn(script).length > 0 ? await this.#sessions.loginShellOf(sessionId) : null
    return renderSnippet(script, values, withLoginShell(builtins, login), { interactive: true })
  }
}
