import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/**
 * The rows of a full-screen program keep the cells that no longer fit into a narrower terminal. No program can erase
 * them: their colours would show as a line at the right edge, and they would be back in a wider terminal.
 */
export function trimNarrowerScreen(terminal: Terminal): void {
  terminal.onResize(({ cols }) => {
    if (terminal.buffer.active.type === 'normal') return
    const { buffer } = innerParts(terminal).core
    for (let row = 0; row < buffer.lines.length; row++) buffer.lines.get(row).resize(cols, buffer.getNullCell())
  })
}
