import { runtimes } from './runtimes.ts'

/** Space between a popup and the edge of its pane, in pixels. */
const MARGIN = 4

/**
 * Keeps an overlay of the pane below the cursor, or above it if there is no room. Returns the function that stops it.
 */
export function followCursor(paneId: string, popup: HTMLElement): () => void {
  const runtime = runtimes.get(paneId)
  if (!runtime) return () => {}
  const { el, ctl } = runtime

  function place(): void {
    const { buffer, cols, rows } = ctl.raw
    const { cursorX, cursorY, baseY, viewportY } = buffer.active
    const pane = el.getBoundingClientRect()
    const grid = el.querySelector('.xterm-screen')!.getBoundingClientRect()
    const rowHeight = grid.height / rows
    // If the cursor is scrolled out of view, the overlay stays at the last row.
    const top = grid.top - pane.top + Math.min(cursorY + baseY - viewportY, rows - 1) * rowHeight
    const left = grid.left - pane.left + (cursorX * grid.width) / cols
    const fitsBelow = top + rowHeight + popup.offsetHeight + MARGIN <= pane.height
    popup.style.left = `${Math.max(MARGIN, Math.min(left, pane.width - popup.offsetWidth - MARGIN))}px`
    popup.style.top = `${fitsBelow ? top + rowHeight : Math.max(0, top - popup.offsetHeight)}px`
  }

  place()
  const subscription = ctl.raw.onRender(place)
  return () => subscription.dispose()
}
