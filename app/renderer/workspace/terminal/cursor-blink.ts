import type { Terminal } from '@xterm/xterm'

const PHASE_MS = 500
/**
 * Ten seconds after the last key or move, the cursor stays on as in the desktop's text fields, and nothing is redrawn.
 */
const PHASES = 20

/**
 * The widget blinks with an endless CSS animation, which costs the browser a tenth of a core at rest. terminal.css
 * turns that off, and this redraws twice a second. Returns the function that stops it.
 */
export function blinkByTimer(terminal: Terminal, element: HTMLElement): () => void {
  const { textarea } = terminal
  let timer: number | undefined
  let phase = 0
  let hasMoved = false
  const stop = () => clearInterval(timer)

  function show(next: number): void {
    phase = next
    element.querySelector('.xterm-cursor-blink')?.classList.toggle('velmarch-cursor-dark', phase % 2 === 1)
    if (phase === PHASES) stop()
  }

  function restart(): void {
    stop()
    if (document.activeElement !== textarea) return
    show(0)
    timer = window.setInterval(() => show(phase + 1), PHASE_MS)
  }

  textarea?.addEventListener('focus', restart)
  textarea?.addEventListener('blur', stop)
  terminal.onKey(restart)
  // Once for all output parsed in a task, since a flood moves the cursor thousands of times a second.
  terminal.onCursorMove(() => (hasMoved = true))
  terminal.onWriteParsed(() => {
    if (hasMoved) restart()
    hasMoved = false
  })
  return stop
}
