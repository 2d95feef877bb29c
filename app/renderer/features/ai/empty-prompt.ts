import { aiState } from '../../workspace/ai/availability.ts'
import { runAi } from '../../workspace/ai/run.ts'
import type { TerminalAddon } from '../../workspace/runtime/runtimes.ts'
import { TypedLine } from '../../workspace/terminal/typed-line.ts'

const ARROW_DOWN = ['\x1b[B', '\x1bOB']
/** After Enter and Ctrl+C the shell begins a new line. */
const ENDS_LINE = /[\r\x03]$/

/** Where a shell has nothing to go down to, the key opens the panel. Only a shell that marks its prompts is known. */
export const emptyPromptAddon: TerminalAddon = {
  // Before whatever follows the typed line, which is to hear nothing of it.
  order: 25,
  attach({ paneId, ctl }) {
    let isAtPrompt = false
    const line = new TypedLine()
    const marks = ctl.raw.parser.registerOscHandler(133, (mark) => {
      isAtPrompt = /^[AB]/.test(mark)
      // It is for the other handlers too.
      return false
    })
    return {
      onInput(text) {
        const isEmptyPrompt = isAtPrompt && line.isKnown && line.text === ''
        if (ARROW_DOWN.includes(text) && isEmptyPrompt && aiState() === 'ready') return runAi(paneId, 'command')
        line.feed(text)
        if (ENDS_LINE.test(text)) isAtPrompt = false
        return false
      },
      dispose: () => marks.dispose(),
    }
  },
}
