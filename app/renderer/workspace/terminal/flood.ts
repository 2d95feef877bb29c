import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** Unparsed output above which the widget counts as behind, so that drawing would show outdated rows. */
const BEHIND_BYTES = 128 * 1024
/** The time between two redraws during a flood: enough to see it move, and too fast to read anyway. */
const REDRAW_MS = 50
/**
 * The widget yields to the window only between two writes, and a large chunk full of resets takes it seconds. Smaller
 * slices would slow down a flood of plain text. The widget has room for 4096 code points, one more than an invalid slice
 * may have bytes.
 */
const SLICE_LENGTH = 4095

export interface FloodWriter {
  write: (data: string | Uint8Array, done?: () => void) => void
  isBehind: () => boolean
  dispose(): void
}

/**
 * Writes to an opened widget. By default that spends half of a flood's time on display: all rows twice a frame, the
 * scroll bar at every line, and its hidden input field at every slice. While the widget is behind, these wait for the
 * next redraw.
 */
export function createFloodWriter(terminal: Terminal): FloodWriter {
  const { core, renderer, viewport, isOffScreen } = innerParts(terminal)
  const renderRows = renderer.renderRows.bind(renderer)
  // A hidden widget still rebuilds all its rows at every scroll. So a refresh is postponed until it is visible again,
  // and then includes all rows. That would be too slow for the cursor's row, which is redrawn on focus, shortly before
  // the widget notices that it is visible: so a single row is drawn at once.
  const drawRows = (first: number, last: number) =>
    first < last && isOffScreen() ? terminal.refresh(first, last) : renderRows(first, last)
  const moveScrollBar = viewport._sync.bind(viewport)
  const moveInputField = core._syncTextArea.bind(core)
  let unparsed = 0
  /** Drawing whenever a flood pauses for a moment would delay the rest of it. */
  let floodedUntil = 0
  let picture: number | undefined

  function drawPicture(): void {
    picture = undefined
    moveScrollBar()
    moveInputField()
    drawRows(0, terminal.rows - 1)
  }

  function putOff(): void {
    picture ??= window.setTimeout(drawPicture, REDRAW_MS)
  }

  const isBehind = () => unparsed > BEHIND_BYTES || performance.now() < floodedUntil
  renderer.renderRows = (first, last) => (isBehind() ? putOff() : drawRows(first, last))
  viewport._sync = (top) => (isBehind() ? putOff() : moveScrollBar(top))
  core._syncTextArea = () => (isBehind() ? putOff() : moveInputField())

  return {
    write(data, done) {
      unparsed += data.length
      if (unparsed > BEHIND_BYTES) floodedUntil = performance.now() + REDRAW_MS
      const slice = (from: number) =>
        typeof data === 'string' ? data.slice(from, from + SLICE_LENGTH) : data.subarray(from, from + SLICE_LENGTH)
      let at = 0
      for (; at + SLICE_LENGTH < data.length; at += SLICE_LENGTH) terminal.write(slice(at))
      terminal.write(slice(at), () => {
        unparsed -= data.length
        done?.()
      })
    },
    isBehind,
    dispose: () => clearTimeout(picture),
  }
}
