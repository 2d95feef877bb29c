import { aiState } from '../../workspace/ai/availability.ts'
import { runAi } from '../../workspace/ai/run.ts'
import type { TerminalAddon } from '../../workspace/runtime/runtimes.ts'
import { TypedLine } from '../../workspace/terminal/typed-line.ts'

const ARROW_DOWN = ['\x1b[B', '\x1bOB']
/** Enter and Ctrl+C start a new command line. */
const ENDS_LINE = /[\r\x03]$/

/**
 * At an empty prompt, where the shell has no use for it, the key opens the panel. Needs a shell that marks its prompts.
 */
export const emptyPromptAddon: TerminalAddon = {
  // Before the add-ons that follow the typed line, which must not see this key.
  order: 25,
  attach({ paneId }) {
    let isAtPrompt = false
    const line = new TypedLine()
    return {
      onInput(text) {
        const isEmptyPrompt = isAtPrompt && line.isKnown && line.text === ''
        if (ARROW_DOWN.includes(text) && isEmptyPrompt && aiState() === 'ready') return runAi(paneId, 'command')
        line.feed(text)
        if (ENDS_LINE.test(text)) isAtPrompt = false
        return false
      },
      onPromptMark(kind) {
        isAtPrompt = kind === 'A' || kind === 'B'
      },
    }
  },
}
