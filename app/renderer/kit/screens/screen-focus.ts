import { useEffect, useRef } from 'react'
import { isAppBlocked } from '../../state/lock.ts'
import { overlayOpen } from '../layers/key-target.ts'

/**
 * A screen that opens puts the focus on its title, however it was opened: Tab and a screen reader begin there. The list
 * of the screen then takes the keys, as if nothing had the focus.
 */
export function useScreenFocus() {
  const screen = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const title = screen.current?.querySelector('h1')
    if (!title || screen.current?.contains(document.activeElement) || isAppBlocked() || overlayOpen()) return
    title.tabIndex = -1
    title.focus({ preventScroll: true })
  }, [])
  return screen
}

export const isOnTitle = (focused: Element): boolean => focused === document.body || focused.matches('h1')
