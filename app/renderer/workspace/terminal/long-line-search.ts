import type { SearchAddon } from '@xterm/addon-search'
import type { Terminal } from '@xterm/xterm'
import { type SearchPosition, innerParts, searchEngine } from './inner.ts'

/**
 * Searching forward, the add-on searches a wrapped line again for each of its rows, and finds its start by recursion: a
 * minified file in the scrollback would freeze the window for minutes. This searches each wrapped line once. Searching
 * backward, it looks at every cell of a line before it searches its text, so this first asks whether the line has a match.
 */
export function searchWrappedLinesOnce(search: SearchAddon, terminal: Terminal): void {
  const engine = searchEngine(search)
  const findInLine = engine._findInLine.bind(engine)
  const isWrapped = (row: number) => terminal.buffer.active.getLine(row)?.isWrapped
  /** The add-on passes the same position object from row to row of one search. */
  let current: SearchPosition | undefined

  engine._findInLine = (term, position, options, isReverse) => {
    const isFirstRow = position !== current
    current = position
    // The start of the oldest line may have left the scrollback.
    if (isFirstRow) innerParts(terminal).firstLine.isWrapped = false
    const hasMatch = () => findInLine(term, { ...position, startCol: 0 }, { ...options, wholeWord: false })
    if (isReverse && !isFirstRow && !isWrapped(position.startRow) && !hasMatch()) return undefined
    if (isReverse || !isWrapped(position.startRow)) return findInLine(term, position, options, isReverse)
    if (!isFirstRow) return undefined
    let { startRow, startCol } = position
    for (; isWrapped(startRow); startRow--) startCol += terminal.cols
    return findInLine(term, { startRow, startCol }, options)
  }
}
