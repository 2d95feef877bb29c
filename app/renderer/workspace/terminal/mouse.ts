import type { Terminal } from '@xterm/xterm'

const MIDDLE_BUTTON = 1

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
