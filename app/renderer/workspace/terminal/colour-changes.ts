import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/**
 * The widget rebuilds its style sheet and all rows after each change of a colour, which takes it 10 ms, and a program
 * may change thousands at once. The first one is shown immediately, all others with the next frame.
 */
export function showColoursPerFrame(terminal: Terminal): void {
  const { colourChanges } = innerParts(terminal)
  const show = colourChanges.fire.bind(colourChanges)
  let isShown = false
  let isOutdated = false

  colourChanges.fire = (colours) => {
    isOutdated = isShown
    if (isShown) return
    isShown = true
    show(colours)
    requestAnimationFrame(() => {
      isShown = false
      if (isOutdated) colourChanges.fire(colours)
    })
  }
}
