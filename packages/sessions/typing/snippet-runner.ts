/*
 * Turns a filled snippet into text and hands it to a typist, which either runs it or only enters
 * it at the prompt. Both ways finish rendering first, so a failure there rejects before any key is
 * typed.
 */
import { keysOf } from '#core-model/snippets/script-keys'
import { builtinsIn, renderSnippet, type SnippetBuiltins, withLoginShell } from '#core-model/snippets/snippet-template'
import type { OsDetectionService } from '../probes/os-detection.ts'
import type { TypingPlace } from '../session/shell-line.ts'
import type { Typed, Typist } from './typist.ts'

export interface FilledScript {
  script: string
  values?: Readonly<Record<string, string>>
  /** Built-in variables of the session's host. The login shell is determined here. */
  builtins?: SnippetBuiltins
}

/** Types snippets into terminals. */
export class SnippetRunner {
  readonly #osDetect: OsDetectionService

  constructor(osDetect: OsDetectionService) {
    this.#osDetect = osDetect
  }

  async run(typist: Typist, snippet: FilledScript, place?: TypingPlace): Promise<Typed> {
    return typist.runAtPrompt(await this.#render(typist, snippet), place)
  }

  /** Pastes the snippet without running any of its lines. */
  async paste(typist: Typist, snippet: FilledScript, place?: TypingPlace): Promise<void> {
    const text = await this.#render(typist, snippet)
    // The keys are built in the callback because only then is it known whether the shell takes a
    // paste.
    await typist.type(({ takesPaste }) => keysOf(text, takesPaste), place)
  }

  async #render({ session }: Typist, { script, values = {}, builtins = {} }: FilledScript): Promise<string> {
    // The login shell is looked up only for a script that uses a built-in, so others don't wait
    // for the detection.
    const login = builtinsIn(script).length > 0 ? await this.#osDetect.loginShell(session.origin) : null
    return renderSnippet(script, values, withLoginShell(builtins, login), { interactive: true })
  }
}
