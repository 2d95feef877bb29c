import type { Layer } from './layer.ts'

/** A step of the pointer that moves or resizes a window. */
export interface Drag {
  /** The title bar, or an edge by its compass direction. */
  grip: 'bar' | 'w' | 'e' | 's' | 'sw' | 'se'
  isFirst: boolean
  /** Where in the window it began. */
  x: number
  /** The way on the screen since then. */
  dx: number
  dy: number
}

/**
 * Does the work of a missing frame: what the page marks with `-webkit-app-region: drag` moves the window and maximises
 * it on a double click, and the side and bottom edges resize it. Answers the element that holds those edges.
 */
export function standInForFrame({ make, root }: Layer, drag: (step: Drag) => void, zoom: () => void): HTMLElement {
  /** Less than this is the unsteady hand of a click. */
  const STEADY_PX = 4

  const edges = make('div', { className: 'edges' })
  for (const grip of ['w', 'e', 's', 'sw', 'se'] as const)
    edges.append(make('div', { className: grip, onpointerdown: (event) => follow(grip, event) }))
  root.append(edges)

  addEventListener('pointerdown', (event) => isOnBar(event) && follow('bar', event), true)
  // As with a real title bar, the keyboard stays where it is, and a page that would maximise too hears nothing.
  addEventListener('mousedown', (event) => isOnBar(event) && event.preventDefault(), true)
  addEventListener('dblclick', onDoubleClick, true)
  return edges

  function onDoubleClick(event: MouseEvent): void {
    if (!isOnBar(event)) return
    event.stopImmediatePropagation()
    zoom()
  }

  function isOnBar(event: MouseEvent): boolean {
    if (!event.isTrusted || event.button !== 0) return false
    const regions = event
      .composedPath()
      .map((node) => (node instanceof Element ? getComputedStyle(node).getPropertyValue('-webkit-app-region') : ''))
    return regions.find((region) => region.endsWith('drag')) === 'drag'
  }

  function follow(grip: Drag['grip'], start: PointerEvent): void {
    if (start.button !== 0 || !(start.target instanceof Element)) return
    start.target.setPointerCapture(start.pointerId)
    start.preventDefault()
    const following = new AbortController()
    let isFirst = true
    const step = (event: PointerEvent) => {
      const [dx, dy] = [Math.round(event.screenX - start.screenX), Math.round(event.screenY - start.screenY)]
      if (event.buttons !== 1) following.abort()
      if (event.buttons !== 1 && event.type !== 'pointerup') return
      if (isFirst && Math.hypot(dx, dy) < STEADY_PX) return
      drag({ grip, isFirst, x: start.x, dx, dy })
      isFirst = false
    }
    for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const)
      addEventListener(type, step, { capture: true, signal: following.signal })
  }
}
