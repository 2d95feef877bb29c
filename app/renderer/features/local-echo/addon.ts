/*
 * Links echo prediction to one xterm terminal. Typed text goes to a LocalEcho, output is matched
 * against it, and the resulting guess is drawn as a decoration over the cells from the cursor on.
 * Every attach makes its own LocalEcho, decoder and marker, so terminals share no state. The view
 * reads the cursor at the moment of each call, so output has to be parsed before it is passed on.
 */
import type { IMarker, Terminal } from '@xterm/xterm'
import type { TerminalAddon } from '../../workspace/runtime/runtimes.ts'
import { LocalEcho, type LocalEchoView } from './local-echo.ts'

export const localEchoAddon: TerminalAddon = {
  // After add-ons that may consume the input, because only sent input is echoed.
  order: 70,
  attach({ ctl }) {
    const echo = new LocalEcho(localEchoView(ctl.raw))
    const decoder = new TextDecoder()
    return {
      onOptions: ({ localEcho = 'off' }) => echo.setMode(localEcho),
      onInput: (text) => echo.input(text),
      onOutput(chunk) {
        // Streaming keeps the first bytes of a character that is split between two chunks until
        // the next chunk completes it.
        if (echo.mode !== 'off')
          echo.output(typeof chunk === 'string' ? chunk : decoder.decode(chunk, { stream: true }))
      },
      dispose: () => echo.dispose(),
    }
  },
}

function localEchoView(terminal: Terminal): LocalEchoView {
  /** The prediction is attached to this marker, and is disposed with it. */
  let marker: IMarker | undefined
  return {
    canGuess() {
      const buffer = terminal.buffer.active
      const rest = buffer.getLine(buffer.baseY + buffer.cursorY)?.translateToString(true, buffer.cursorX)
      return buffer.type === 'normal' && buffer.cursorX < terminal.cols && !rest?.trim()
    },
    show(text) {
      marker?.dispose()
      const x = terminal.buffer.active.cursorX
      // A guess does not wrap: with 80 columns and the cursor at 77, at most three characters are
      // drawn.
      const guess = text.slice(0, terminal.cols - x)
      if (guess === '') return
      marker = terminal.registerMarker()
      const decoration = terminal.registerDecoration({ marker, x, width: guess.length, layer: 'top' })
      // The callback can run again for the same element, and the child check keeps the row from
      // being added twice.
      decoration?.onRender((element) => element.hasChildNodes() || element.append(drawGuess(guess, terminal)))
    },
  }
}

function drawGuess(guess: string, { options: { fontFamily, fontSize, theme } }: Terminal): HTMLElement {
  const row = document.createElement('div')
  row.toggleAttribute('data-local-echo', true)
  row.className = 'grid auto-cols-fr grid-flow-col bg-(--ground) text-center whitespace-pre underline'
  Object.assign(row.style, { fontFamily, fontSize: `${fontSize}px`, color: theme?.foreground })
  for (const character of guess) row.appendChild(document.createElement('span')).textContent = character
  return row
}
