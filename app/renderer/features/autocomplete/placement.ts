/** In pixels from the top left corner of the terminal. */
export interface Anchor {
  left: number
  top: number
  height: number
}

interface Size {
  width: number
  height: number
}

interface Placement {
  left: number
  top: number
  maxHeight: number
  maxWidth: number
}

/** Space between a popup and the edge of its pane. */
const MARGIN = 4

/** Where a word starts that ends at the cursor and may be wrapped over several rows. */
export function wordStart(cursorX: number, cols: number, cells: number): { col: number; rowsUp: number } {
  const start = cursorX - cells
  if (start >= 0 || cols <= 0) return { col: Math.max(0, start), rowsUp: 0 }
  const rowsUp = Math.ceil(-start / cols)
  return { col: start + rowsUp * cols, rowsUp }
}

/** Below the word, or above it if there is more room. */
export function placePopup(anchor: Anchor, pane: Size, popup: Size, maxHeight: number): Placement {
  const bottom = anchor.top + anchor.height
  const below = Math.max(0, pane.height - bottom - MARGIN)
  const above = Math.max(0, anchor.top - MARGIN)
  const wanted = Math.min(popup.height, maxHeight)
  const isBelow = below >= wanted || (above < wanted && below >= above)
  const cap = Math.min(isBelow ? below : above, maxHeight)
  const maxWidth = Math.max(0, pane.width - 2 * MARGIN)
  const left = Math.min(anchor.left, pane.width - Math.min(popup.width, maxWidth) - MARGIN)
  return {
    left: Math.max(MARGIN, left),
    top: isBelow ? bottom : anchor.top - Math.min(wanted, cap),
    maxHeight: cap,
    maxWidth,
  }
}

/** The side of the popup on which a card fits. */
export function sideOf(left: number, width: number, paneWidth: number, cardWidth: number): 'left' | 'right' | null {
  const needed = cardWidth + 2 * MARGIN
  if (paneWidth - left - width >= needed) return 'right'
  return left >= needed ? 'left' : null
}
