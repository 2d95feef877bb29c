import { messageOf } from '#core-model/errors'
import { effectiveAppearanceOf } from './look.ts'
import { type TerminalRuntime, logger, runtimes } from './runtimes.ts'

const FLASH_MS = 180
const TONE = { hertz: 880, gain: 0.05, seconds: 0.08 }

let isSounding = false
/** Kept here, because asking an element for its animations updates the page's styles, and a binary file rings often. */
const flashing = new WeakSet<TerminalRuntime>()

/** Many bells in a row ring once. */
export function ringBell(paneId: string): void {
  const runtime = runtimes.get(paneId)
  if (!runtime || flashing.has(runtime)) return
  const { bell } = effectiveAppearanceOf(paneId)
  if (bell === 'audible') sound()
  else if (bell === 'visual') flash(runtime)
}

function flash(runtime: TerminalRuntime): void {
  flashing.add(runtime)
  setTimeout(() => flashing.delete(runtime), FLASH_MS)
  // Even unseen, an animation would hold up the echo of keys in the terminal that is shown.
  if (!runtime.ctl.isOnScreen()) return
  const frame = { outline: '2px solid var(--velmarch-warning)', outlineOffset: '-2px' }
  runtime.el.animate([frame, frame], FLASH_MS)
}

function sound(): void {
  if (isSounding) return
  try {
    const context = new AudioContext()
    const tone = new OscillatorNode(context, { frequency: TONE.hertz })
    tone.connect(new GainNode(context, { gain: TONE.gain })).connect(context.destination)
    tone.onended = () => {
      isSounding = false
      void context.close()
    }
    tone.start()
    tone.stop(context.currentTime + TONE.seconds)
    isSounding = true
  } catch (error) {
    logger.debug('bell failed', { error: messageOf(error) })
  }
}
