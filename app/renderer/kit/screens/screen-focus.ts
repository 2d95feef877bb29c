import { isAppBlocked } from '../../state/lock.ts'
import { overlayOpen } from '../layers/key-target.ts'

/**
 * Puts the focus on the title of the screen, unless it is in the screen already: Tab and a screen reader begin there. The
 * list of the screen then takes the keys, as if nothing had the focus.
 */
export function focusScreen(title = titles()[0]): void {
  const screen = document.querySelector('[data-screen]')
  if (!screen?.contains(document.activeElement) && !isAppBlocked() && !overlayOpen()) focusTitle(title)
}

/** In the settings, the page beside the categories has a title of its own. */
export const pageTitle = (): HTMLElement | undefined => titles().at(-1)

const titles = (): HTMLElement[] => Array.from(document.querySelectorAll<HTMLElement>('[data-screen] h1'))

export function focusTitle(title: HTMLElement | undefined): void {
  if (!title) return
  title.tabIndex = -1
  title.focus({ preventScroll: true })
}

export const isOnTitle = (focused: Element): boolean => focused === document.body || focused.matches('h1')
