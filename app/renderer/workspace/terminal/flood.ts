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
 * next redraw, and while it is hidden, until it is shown again: even a frame that changes nothing holds up the echo of a
 * key in another terminal.
 */
export function createFloodWriter(terminal: Terminal): FloodWriter {
  const { core, renderer, viewport, selection, isOffScreen } = innerParts(terminal)
  const renderRows = renderer.renderRows.bind(renderer)
  const moveScrollBar = viewport._sync.bind(viewport)
  const queueScrollBar = viewport.queueSync.bind(viewport)
  const moveInputField = core._syncTextArea.bind(core)
  const paintSelection = selection.refresh.bind(selection)
  /** Something that was not drawn while the widget was hidden. */
  let isOutdated = false
  let unparsed = 0
  /** Drawing whenever a flood pauses for a moment would delay the rest of it. */
  let floodedUntil = 0
  let picture: number | undefined

  const isBehind = () => unparsed > BEHIND_BYTES || performance.now() < floodedUntil

  /** The widget draws all its rows when it is shown again. */
  function waitUntilShown(): void {
    isOutdated = true
    terminal.refresh(0, terminal.rows - 1)
  }

  function draw(part: () => void): void {
    if (isOffScreen()) waitUntilShown()
    else if (isBehind()) picture ??= window.setTimeout(drawPicture, REDRAW_MS)
    else part()
  }

  function drawPicture(): void {
    picture = undefined
    if (isOffScreen()) return waitUntilShown()
    moveScrollBar()
    moveInputField()
    drawRows(0, terminal.rows - 1)
  }

  function drawRows(first: number, last: number): void {
    if (isOutdated) {
      isOutdated = false
      moveScrollBar()
      moveInputField()
      paintSelection()
    }
    renderRows(first, last)
  }

  // The cursor's row is redrawn on focus, shortly before the widget notices that it is shown. All of them would take too
  // long for that.
  renderer.renderRows = (first, last) =>
    first === last && isOffScreen() ? renderRows(first, last) : draw(() => drawRows(first, last))
  viewport._sync = () => {
    // Output has moved the bar away from there, and may come back to the same row.
    if (viewport._latestYDisp !== terminal.buffer.active.viewportY) viewport._latestYDisp = undefined
    draw(moveScrollBar)
  }
  viewport.queueSync = () => (isOffScreen() ? waitUntilShown() : queueScrollBar())
  // The widget would scroll from where the bar is, which may be outdated.
  const scrollText = (lines: number) => viewport._onRequestScrollLines.fire(lines)
  viewport.scrollLines = scrollText
  viewport.scrollToLine = (line) => scrollText(line - terminal.buffer.active.viewportY)
  core._syncTextArea = () => draw(moveInputField)
  selection.refresh = (isByMouse) => (isOffScreen() ? waitUntilShown() : paintSelection(isByMouse))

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
