import type { FitAddon } from '@xterm/addon-fit'
import type { Terminal } from '@xterm/xterm'

export interface TerminalSize {
  cols: number
  rows: number
}

/** Nobody reads it any more, but a full screen keeps its shape. */
const SMALLEST_FONT = 4
const FONT_STEP = 0.5

/** Makes the text as large as lets the whole terminal be seen, up to the size that the person has chosen. */
export function fitText(terminal: Terminal, fitter: FitAddon, largest: number): void {
  const { options, cols, rows } = terminal
  options.fontSize = largest
  const share = shareInView(fitter, { cols, rows })
  options.fontSize = Math.max(SMALLEST_FONT, Math.floor((largest * Math.min(1, share)) / FONT_STEP) * FONT_STEP)
  // Cells are as high as whole pixels, so that smaller text is not quite as much smaller.
  while (options.fontSize > SMALLEST_FONT && shareInView(fitter, { cols, rows }) < 1) options.fontSize -= FONT_STEP
}

/** 1 and above when all of it is. */
function shareInView(fitter: FitAddon, { cols, rows }: TerminalSize): number {
  const room = fitter.proposeDimensions()
  return room ? Math.min(room.cols / cols, room.rows / rows) : 1
}
