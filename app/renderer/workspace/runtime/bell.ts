import { messageOf } from '#core-model/errors'
import { effectiveAppearanceOf } from './look.ts'
import { logger, runtimes } from './runtimes.ts'

const FLASH_MS = 180
const TONE = { hertz: 880, gain: 0.05, seconds: 0.08 }

let isSounding = false

export function ringBell(paneId: string): void {
  const { bell } = effectiveAppearanceOf(paneId)
  const element = runtimes.get(paneId)?.el
  if (bell === 'audible') sound()
  // Many bells in a row do not overlap their flashes.
  else if (bell === 'visual' && element?.getAnimations().length === 0) {
    const frame = { outline: '2px solid var(--velmarch-warning)', outlineOffset: '-2px' }
    element.animate([frame, frame], FLASH_MS)
  }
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
