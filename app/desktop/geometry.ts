import type { Rect, Size } from './desktop-shell.ts'
import type { Drag } from './page/decor/frame.ts'

/** Where a drag takes a window that stood at `start`. */
export function draggedBounds(start: Rect, { grip, dx, dy }: Drag, min: Size): Rect {
  if (grip === 'bar') return { ...start, x: start.x + dx, y: start.y + dy }
  const bounds = { ...start }
  if (grip.includes('s')) bounds.height = Math.max(min.height, start.height + dy)
  if (grip.includes('e')) bounds.width = Math.max(min.width, start.width + dx)
  if (grip.includes('w')) {
    bounds.width = Math.max(min.width, start.width - dx)
    bounds.x += start.width - bounds.width
  }
  return bounds
}

/** A maximised window at its normal size again, with the same share of its bar left of the pointer at `x`. */
export function restoredUnderPointer(maximized: Rect, { width, height }: Size, x: number): Rect {
  return { x: Math.round(maximized.x + x - (x / maximized.width) * width), y: maximized.y, width, height }
}

/** Centres a window with a size but no position in the area. */
export function centredByDefault(bounds: Partial<Rect>, area: Rect): Partial<Rect> {
  if (bounds.width === undefined || bounds.height === undefined) return bounds
  const x = bounds.x ?? area.x + Math.max(0, Math.round((area.width - bounds.width) / 2))
  const y = bounds.y ?? area.y + Math.max(0, Math.round((area.height - bounds.height) / 2))
  return { ...bounds, x, y }
}
