import type { Layer } from './layer.ts'

/** A step of the pointer that moves or resizes a window. */
export interface Drag {
  /** The title bar, or an edge by its compass direction. */
  grip: 'bar' | 'w' | 'e' | 's' | 'sw' | 'se'
  isFirst: boolean
  /** Where the drag began in the window. */
  x: number
  /** The distance on the screen since then. */
  dx: number
  dy: number
}

/**
 * Replaces a missing window frame: an area that the page marks with `-webkit-app-region: drag` moves the window and
 * maximises it on a double click, and the side and bottom edges resize it. Returns the element that holds the edges.
 */
export function addFrameControls({ make, root }: Layer, drag: (step: Drag) => void, zoom: () => void): HTMLElement {
  /** A smaller movement is a click by an unsteady hand. */
  const STEADY_PX = 4

  /** A button may disappear at the first click of a double click, so that the second hits the bar. */
  let pressesOnBar = 0

  const edges = make('div', { className: 'edges' })
  for (const grip of ['w', 'e', 's', 'sw', 'se'] as const)
    edges.append(make('div', { className: grip, onpointerdown: (event) => follow(grip, event) }))
  root.append(edges)

  addEventListener('pointerdown', onPress, true)
  addEventListener('dblclick', onDoubleClick, true)
  return edges

  function onPress(event: PointerEvent): void {
    pressesOnBar = isOnBar(event) ? pressesOnBar + 1 : 0
    if (pressesOnBar === 0) return
    // A dialog of the page would take this for a click outside it, and close.
    if (isScrim(event.target)) event.stopImmediatePropagation()
    follow('bar', event)
  }

  /** Hidden from the page, as with a real title bar: its own handler would maximise again. */
  function onDoubleClick(event: MouseEvent): void {
    if (!isOnBar(event)) return
    event.stopImmediatePropagation()
    if (pressesOnBar > 1) zoom()
  }

  function isOnBar(event: MouseEvent): boolean {
    if (!event.isTrusted || event.button !== 0) return false
    const elements = isScrim(event.target) ? elementsAt(document.body, event).reverse() : event.composedPath()
    return elements.map(regionOf).find((region) => region.endsWith('drag')) === 'drag'
  }

  function regionOf(node: EventTarget): string {
    return node instanceof Element ? getComputedStyle(node).getPropertyValue('-webkit-app-region') : ''
  }

  /** The title bar works through the backdrop that a page shows behind its dialogs. */
  function isScrim(target: EventTarget | null): boolean {
    return target instanceof Element && target.clientWidth >= innerWidth && target.clientHeight >= innerHeight
  }

  /** In document order, including those that the pointer cannot reach. */
  function elementsAt(parent: Element, { x, y }: MouseEvent): Element[] {
    const holdsPoint = ({ left, right, top, bottom }: DOMRect) => left <= x && x < right && top <= y && y < bottom
    const within = (element: Element): Element[] =>
      holdsPoint(element.getBoundingClientRect()) ? [element, ...[...element.children].flatMap(within)] : []
    return [...parent.children].flatMap(within)
  }

  function follow(grip: Drag['grip'], start: PointerEvent): void {
    if (start.button !== 0 || !(start.target instanceof Element)) return
    start.target.setPointerCapture(start.pointerId)
    // Keeps the focus where it is.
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
