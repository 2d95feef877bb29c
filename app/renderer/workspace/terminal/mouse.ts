import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

const MIDDLE_BUTTON = 1
/** How far the widget scrolls its own text at each notch of the wheel. */
const NOTCH_PIXELS = 50
/** One notch in the browser's older unit, in which the widget counts too. */
const NOTCH_DELTA = 120

/** While a program handles the mouse, it alone gets the middle and right buttons, unless Shift is held. */
export function leaveClicksToProgram(terminal: Terminal, element: HTMLElement): void {
  const isReported = ({ shiftKey }: MouseEvent) => terminal.modes.mouseTrackingMode !== 'none' && !shiftKey

  function onContextMenu(event: MouseEvent): void {
    // The menu key has no button, and is not sent to programs.
    if (event.button < 0 || !isReported(event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  element.addEventListener('contextmenu', onContextMenu, { capture: true })
  // The browser pastes the selection when the button is released.
  element.addEventListener(
    'mouseup',
    (event) => event.button === MIDDLE_BUTTON && isReported(event) && event.preventDefault(),
  )
}

/**
 * A full-screen program that does not handle the mouse gets arrow keys for the wheel. The widget sends only one for each
 * notch, however far that scrolls elsewhere.
 */
export function scrollProgramByNotches(terminal: Terminal): void {
  const { renderer } = innerParts(terminal)
  let due = 0
  terminal.attachCustomWheelEventHandler((event) => {
    const { buffer, modes } = terminal
    if (buffer.active.type === 'normal' || modes.mouseTrackingMode !== 'none' || event.shiftKey) return true
    event.preventDefault()
    const { wheelDeltaY } = event as WheelEvent & { wheelDeltaY: number }
    due -= ((wheelDeltaY / NOTCH_DELTA) * NOTCH_PIXELS) / renderer.dimensions.css.cell.height
    const lines = Math.round(due)
    due -= lines
    const key = `\x1b${modes.applicationCursorKeysMode ? 'O' : '['}${lines < 0 ? 'A' : 'B'}`
    for (let line = 0; line < Math.abs(lines); line++) terminal.input(key)
    return false
  })
}
