import type { FitAddon } from '@xterm/addon-fit'
import type { Terminal } from '@xterm/xterm'

export interface TerminalSize {
  cols: number
  rows: number
}

/** Unreadable, but the layout of a full screen is still visible. */
const SMALLEST_FONT = 4
const FONT_STEP = 0.5

/** Sets the largest font size at which the whole terminal is visible, up to the person's setting. */
export function fitText(terminal: Terminal, fitter: FitAddon, largest: number): void {
  const { options, cols, rows } = terminal
  options.fontSize = largest
  const share = shareInView(fitter, { cols, rows })
  options.fontSize = Math.max(SMALLEST_FONT, Math.floor((largest * Math.min(1, share)) / FONT_STEP) * FONT_STEP)
  // The height of a cell is rounded to whole pixels, so smaller text does not shrink it proportionally.
  while (options.fontSize > SMALLEST_FONT && shareInView(fitter, { cols, rows }) < 1) options.fontSize -= FONT_STEP
}

/** At least 1 if the whole terminal is visible. */
function shareInView(fitter: FitAddon, { cols, rows }: TerminalSize): number {
  const room = fitter.proposeDimensions()
  return room ? Math.min(room.cols / cols, room.rows / rows) : 1
}
