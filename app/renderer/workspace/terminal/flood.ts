import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** Output that waits to be parsed. With more the widget is behind, and what it would draw is outdated already. */
const BEHIND_BYTES = 128 * 1024
/** Between two pictures of a flood: it is seen to run, and nobody could read it at any rate. */
const PICTURE_MS = 50
/**
 * The widget yields to the window only between two writes, and a whole chunk of resets takes it seconds. Shorter slices
 * would slow a flood of plain text.
 */
const SLICE_LENGTH = 4096

export interface FloodWriter {
  write: (data: string | Uint8Array, done?: () => void) => void
  dispose(): void
}

/**
 * Writes to an opened widget. Left alone, that spends half of a flood's time on showing it: all rows twice a frame, the
 * scroll bar at every line, and its unseen input field at every slice. While it is behind, they wait for the next picture.
 */
export function createFloodWriter(terminal: Terminal): FloodWriter {
  const { core, renderer, viewport, isOffScreen } = innerParts(terminal)
  const renderRows = renderer.renderRows.bind(renderer)
  // Off screen the widget still builds all its rows at every scroll. A refresh is kept until it is shown again, and is
  // then one of all rows: too much for the cursor's row, which the focus asks for just before a tab is seen to be back.
  const drawRows = (first: number, last: number) =>
    first < last && isOffScreen() ? terminal.refresh(first, last) : renderRows(first, last)
  const moveScrollBar = viewport._sync.bind(viewport)
  const moveInputField = core._syncTextArea.bind(core)
  let unparsed = 0
  let picture: number | undefined

  function drawPicture(): void {
    picture = undefined
    moveScrollBar()
    moveInputField()
    drawRows(0, terminal.rows - 1)
  }

  function putOff(): void {
    picture ??= window.setTimeout(drawPicture, PICTURE_MS)
  }

  const isBehind = () => unparsed > BEHIND_BYTES
  renderer.renderRows = (first, last) => (isBehind() ? putOff() : drawRows(first, last))
  viewport._sync = (top) => (isBehind() ? putOff() : moveScrollBar(top))
  core._syncTextArea = () => (isBehind() ? putOff() : moveInputField())

  return {
    write(data, done) {
      unparsed += data.length
      const slice = (from: number) =>
        typeof data === 'string' ? data.slice(from, from + SLICE_LENGTH) : data.subarray(from, from + SLICE_LENGTH)
      let at = 0
      for (; at + SLICE_LENGTH < data.length; at += SLICE_LENGTH) terminal.write(slice(at))
      terminal.write(slice(at), () => {
        unparsed -= data.length
        done?.()
      })
    },
    dispose: () => clearTimeout(picture),
  }
}
