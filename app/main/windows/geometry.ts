import type { WindowResizeDrag } from '#contract/ipc/views/window'
import type { Display, Rect, Size } from '../../desktop/desktop-shell.ts'

const DEFAULT_WINDOW: Size = { width: 1280, height: 800 }
export const MIN_WINDOW: Size = { width: 900, height: 600 }
/** Enough to show the title bar of the window below. */
const CASCADE_STEP = 40

/**
 * The work area of the display that holds most of the saved window, or is nearest to it; else that of the primary one.
 */
export function workAreaFor(saved: Rect | null, displays: readonly Display[]): Rect {
  const fit = ({ workArea: area, primary }: Display): number => {
    if (!saved) return Number(primary)
    const across = Math.min(saved.x + saved.width, area.x + area.width) - Math.max(saved.x, area.x)
    const down = Math.min(saved.y + saved.height, area.y + area.height) - Math.max(saved.y, area.y)
    return across > 0 && down > 0 ? across * down : -Math.hypot(Math.min(across, 0), Math.min(down, 0))
  }
  return displays.reduce((best, display) => (fit(display) > fit(best) ? display : best)).workArea
}

/** Fits a window into the work area. Without saved bounds, the system places it. */
export function windowGeometry(saved: Rect | null, area: Rect): { bounds: Size & Partial<Rect>; min: Size } {
  const room = { width: Math.floor(area.width), height: Math.floor(area.height) }
  const min = { width: Math.min(MIN_WINDOW.width, room.width), height: Math.min(MIN_WINDOW.height, room.height) }
  const width = clamp((saved ?? DEFAULT_WINDOW).width, min.width, room.width)
  const height = clamp((saved ?? DEFAULT_WINDOW).height, min.height, room.height)
  if (!saved) return { bounds: { width, height }, min }
  const [left, top] = [Math.round(area.x), Math.round(area.y)]
  const x = clamp(saved.x, left, left + room.width - width)
  const y = clamp(saved.y, top, top + room.height - height)
  return { bounds: { x, y, width, height }, min }
}

/** One step right and down, or back to the edge of the area if there is no room. */
export function cascaded({ x, y, width, height }: Rect, area: Rect): Rect {
  const step = (at: number, length: number, start: number, room: number) =>
    at + CASCADE_STEP + length <= start + room ? at + CASCADE_STEP : start
  const next = { x: step(x, width, area.x, area.width), y: step(y, height, area.y, area.height), width, height }
  if (next.x !== x || next.y !== y) return next
  // A window that fills the area is made smaller instead.
  return { x: x + CASCADE_STEP, y: y + CASCADE_STEP, width: width - CASCADE_STEP, height: height - CASCADE_STEP }
}

/** The edges that are not dragged stay where they are, even at the minimum size. */
export function resizeFromTop(start: Rect, edge: WindowResizeDrag['edge'], dx: number, dy: number, min: Size): Rect {
  const spareWidth = Math.max(0, start.width - min.width)
  const down = Math.min(dy, Math.max(0, start.height - min.height))
  const left = edge === 'top-left' ? Math.min(dx, spareWidth) : 0
  const right = edge === 'top-right' ? Math.max(dx, -spareWidth) : 0
  return { x: start.x + left, y: start.y + down, width: start.width - left + right, height: start.height - down }
}

const clamp = (value: number, low: number, high: number): number => Math.max(low, Math.min(Math.round(value), high))
