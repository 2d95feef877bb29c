import { useEffectEvent, useLayoutEffect, useState } from 'react'
import { noteFocus } from './focus.ts'
import { type Place, focusWhatIsLeft } from './lost-focus.ts'

interface ReturnFocusProps {
  /** Better places than the previous one, best first. */
  to?: () => readonly Place[]
  /** Called after that, and may move the focus. */
  then?: (() => void) | undefined
}

/**
 * Part of whatever takes the focus while it is open: returns the focus as soon as that is gone. Radix waits for a timer,
 * and a key that was pressed meanwhile would be lost.
 */
export function ReturnFocus({ to, then }: ReturnFocusProps): null {
  // Read during rendering, because by the first effect something in there may have the focus.
  const [openers] = useState(noteFocus)
  const leave = useEffectEvent(() => {
    // If something else took the focus meanwhile, such as a new terminal, it keeps it.
    if (document.activeElement === document.body) focusWhatIsLeft([...(to?.() ?? []), ...openers])
    then?.()
  })
  useLayoutEffect(() => () => queueMicrotask(() => leave()), [])
  return null
}
