import type { Terminal } from '@xterm/xterm'

const PHASE_MS = 500

/**
 * The widget blinks by an endless animation, for which the browser works at every frame: a tenth of a core at rest.
 * terminal.css holds that animation still, and this moves it on twice a second. Returns the function that stops it.
 */
export function blinkByTimer(terminal: Terminal, element: HTMLElement): () => void {
  const { textarea } = terminal
  let timer: number | undefined

  function stop(): void {
    clearInterval(timer)
    element.toggleAttribute('data-cursor-dark', false)
  }

  /** A cursor that moves is seen. */
  function restart(): void {
    stop()
    if (document.activeElement === textarea) timer = window.setInterval(blink, PHASE_MS)
  }

  const blink = () => element.toggleAttribute('data-cursor-dark')

  textarea?.addEventListener('focus', restart)
  textarea?.addEventListener('blur', stop)
  terminal.onCursorMove(restart)
  terminal.onKey(restart)
  return stop
}
