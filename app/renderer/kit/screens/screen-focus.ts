import { isAppBlocked } from '../../state/lock.ts'
import { overlayOpen } from '../layers/key-target.ts'

/**
 * Puts the focus on the title of the screen, unless it is in the screen already: Tab and a screen reader begin there. The
 * list of the screen then takes the keys, as if nothing had the focus.
 */
export function focusScreen(): void {
  const screen = document.querySelector('[data-screen]')
  if (!screen?.contains(document.activeElement) && !isAppBlocked() && !overlayOpen())
    focusTitle(screen?.querySelector('h1'))
}

export function focusTitle(title: HTMLElement | null | undefined): void {
  if (!title) return
  title.tabIndex = -1
  title.focus({ preventScroll: true })
}

export const isOnTitle = (focused: Element): boolean => focused === document.body || focused.matches('h1')
