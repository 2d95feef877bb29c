import type { Terminal } from '@xterm/xterm'
import { PROMPT_MARK } from '#core-model/terminal/prompt-marks'
import { type InnerLine, innerParts } from './inner.ts'

/** The largest useful count for each final character: tabs, inserted and deleted lines, scrolling, repeating. */
const COUNT_LIMITS = { I: 'cols', Z: 'cols', L: 'rows', M: 'rows', S: 'rows', T: 'rows', b: 'cols' } as const
/** Sequences that fill or move whole screens: of a few bytes each, and half a millisecond long. */
const SCREEN_WORK = [
  ...['J', 'L', 'M', 'S', 'T'].map((final) => ({ final })),
  ...['h', 'l'].map((final) => ({ prefix: '?', final })),
]
/**
 * Titles, folders, notifications, clipboard requests and prompt marks are shown in tabs, panels and questions: with sixty
 * tabs, each takes 0.3 ms.
 */
const REPORTS = [0, 2, 7, 9, 52, 777, PROMPT_MARK]
/** A key that is typed in another terminal waits for one of these at each step of its way. */
const MAX_TURN_MS = 4
/** In UTF-16 units, including combining marks. The longest in use, a region's flag, has 14. */
const MAX_CHARACTER_LENGTH = 16

/** The widget's own method, once it is replaced by `addShortMark`. */
let addMark: InnerLine['addCodepointToCell'] | undefined

/** The widget executes any count: "scroll by two billion lines" has thirteen bytes and would freeze the window. */
export function limitWork(terminal: Terminal): void {
  const { inputHandler, firstLine } = innerParts(terminal)
  for (const [final, side] of Object.entries(COUNT_LIMITS))
    inputHandler.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, terminal[side])
      // Continues with the widget's own handler.
      return false
    })
  // The widget would take its own answer, which has three numbers, for the question, and answer a host that echoes it for
  // ever.
  terminal.parser.registerCsiHandler({ prefix: '>', final: 'c' }, (params) => params.length > 1)
  const pause = pauseAfter(MAX_TURN_MS)
  terminal.parser.registerEscHandler({ final: 'c' }, pause)
  for (const id of SCREEN_WORK) terminal.parser.registerCsiHandler(id, pause)
  for (const id of REPORTS) terminal.parser.registerOscHandler(id, pause)
  if (addMark) return
  const everyLine: InnerLine = Object.getPrototypeOf(firstLine)
  addMark = everyLine.addCodepointToCell
  everyLine.addCodepointToCell = addShortMark
}

/** A handler that lets the window go on once such sequences have kept it busy. The parser waits for the answer. */
function pauseAfter(milliseconds: number): () => boolean | Promise<boolean> {
  let start: number | undefined
  return () => {
    if (start === undefined) {
      start = performance.now()
      setTimeout(() => (start = undefined))
    }
    return performance.now() - start > milliseconds && new Promise((resolve) => setTimeout(resolve, 0, false))
  }
}

/**
 * Parses output before everything that waits to be parsed. Where a handler wants to pause, this goes on at once: the widget
 * would take the next chunk for the rest of this one, and lose it.
 */
export function parseAtOnce(terminal: Terminal, output: string): void {
  const { inputHandler } = innerParts(terminal)
  let isPaused = inputHandler.parse(output)
  while (isPaused) isPaused = inputHandler.parse(output, false)
}

/**
 * The browser takes seconds to lay out a character with a thousand combining marks, each time that its row is drawn.
 * All terminals share this function, so it is not made by the first one: it would keep that one with all its lines.
 */
function addShortMark(this: InnerLine, column: number, codePoint: number, width: number): void {
  if (this.getString(column).length < MAX_CHARACTER_LENGTH) addMark?.call(this, column, codePoint, width)
}
