import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** For fewer characters, the checks cost as much as they save. */
const MIN_LENGTH = 6
/** Each cell of a link or of a coloured underline also needs a record. */
const HAS_EXTENDED = 0x10000000
const CELL_SIZE = 3
const ONE_COLUMN = 1 << 22
/** All printed characters before the first combining mark take one column. */
const FIRST_MARK = 0x300

/**
 * Most output is plain text in Latin letters. The widget looks up the width, charset, link and more of each character.
 * This writes such text to the cells directly, which saves a fifth of the time to parse a log, and half with long lines.
 */
export function printPlainTextFast(terminal: Terminal): void {
  const { inputHandler, core } = innerParts(terminal)
  // Called for every run of text, for which the public `modes` and `options` are too slow: they cost a coloured log a third
  // of its speed.
  const { _charsetService: charsets, _coreService: state, _optionsService: options } = inputHandler
  const print = inputHandler.print.bind(inputHandler)

  /** Returns how many characters it has written: none, or all in this row but the last. */
  function fill(codes: Uint32Array, start: number, end: number): number {
    const { buffer } = core
    const { fg, bg } = inputHandler._curAttrData
    const line = buffer.lines.get(buffer.ybase + buffer.y)
    const { length, _data: cells } = line
    // The first half of a wide character would stay without its second.
    if (bg & HAS_EXTENDED || (buffer.x > 0 && line.getWidth(buffer.x - 1) === 2)) return 0
    const last = Math.min(end, start + length - buffer.x) - 1
    let at = start
    for (let cell = buffer.x * CELL_SIZE; at < last && codes[at]! < FIRST_MARK; at++) {
      cells[cell++] = codes[at]! | ONE_COLUMN
      cells[cell++] = fg
      cells[cell++] = bg
    }
    // A combining mark needs the character before it.
    const filled = Math.max(0, codes[at]! < FIRST_MARK ? at - start : at - start - 1)
    buffer.x += filled
    return filled
  }

  inputHandler.print = (codes, start, end) => {
    const isPlain = !charsets.charset && !state.modes.insertMode && !options.rawOptions.screenReaderMode
    for (let at = start; at < end;) {
      const filled = isPlain && end - at >= MIN_LENGTH ? fill(codes, at, end) : 0
      at += filled
      // The widget prints the last character in the row, after which it knows what may follow, and the next one, for
      // which it may have to begin a row.
      const stop = filled > 0 ? Math.min(at + 2, end) : end
      print(codes, at, stop)
      at = stop
    }
  }
}
