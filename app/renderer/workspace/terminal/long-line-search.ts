import type { SearchAddon } from '@xterm/addon-search'
import type { Terminal } from '@xterm/xterm'
import { type SearchPosition, innerParts, searchEngine } from './inner.ts'

/**
 * Going forward, the add-on searches a wrapped line again for each of its rows, and finds its start by recursion: one
 * minified file in the scrollback would stop the window for minutes.
 */
export function searchWrappedLinesOnce(search: SearchAddon, terminal: Terminal): void {
  const engine = searchEngine(search)
  const findInLine = engine._findInLine.bind(engine)
  const isWrapped = (row: number) => terminal.buffer.active.getLine(row)?.isWrapped
  /** One search moves one such object from row to row. */
  let current: SearchPosition | undefined

  engine._findInLine = (term, position, options, isReverse) => {
    const isFirstRow = position !== current
    current = position
    // The start of the oldest line may have left the scrollback.
    if (isFirstRow) innerParts(terminal).firstLine.isWrapped = false
    if (isReverse || !isWrapped(position.startRow)) return findInLine(term, position, options, isReverse)
    if (!isFirstRow) return undefined
    let { startRow, startCol } = position
    for (; isWrapped(startRow); startRow--) startCol += terminal.cols
    return findInLine(term, { startRow, startCol }, options)
  }
}
