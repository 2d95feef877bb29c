import { messageOf } from '#core-model/errors'
import { effectiveAppearanceOf } from './look.ts'
import { logger, runtimes } from './runtimes.ts'

const FLASH_MS = 180
const TONE = { hertz: 880, gain: 0.05, seconds: 0.08 }

let isSounding = false
/** Kept here, because asking an element for its animations updates the page's styles, and a binary file rings often. */
const flashing = new WeakSet<Element>()

export function ringBell(paneId: string): void {
  const { bell } = effectiveAppearanceOf(paneId)
  const element = runtimes.get(paneId)?.el
  if (bell === 'audible') sound()
  else if (bell === 'visual' && element) flash(element)
}

/** Many bells in a row do not overlap their flashes. */
function flash(element: Element): void {
  if (flashing.has(element)) return
  flashing.add(element)
  const frame = { outline: '2px solid var(--velmarch-warning)', outlineOffset: '-2px' }
  element.animate([frame, frame], FLASH_MS).onfinish = () => flashing.delete(element)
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
