import type { Terminal } from '@xterm/xterm'

const MIDDLE_BUTTON = 1

/** While a program listens to the mouse, the middle and the right button are its alone, unless Shift is held. */
export function leaveClicksToProgram(terminal: Terminal, element: HTMLElement): void {
  const isReported = ({ shiftKey }: MouseEvent) => terminal.modes.mouseTrackingMode !== 'none' && !shiftKey

  function onContextMenu(event: MouseEvent): void {
    // The keyboard's menu key has no button, and is reported to nobody.
    if (event.button < 0 || !isReported(event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  element.addEventListener('contextmenu', onContextMenu, { capture: true })
  // The browser pastes the selection as the button is released.
  element.addEventListener(
    'mouseup',
    (event) => event.button === MIDDLE_BUTTON && isReported(event) && event.preventDefault(),
  )
}
