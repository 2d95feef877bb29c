import { focusScreen, pageTitle } from '../screens/screen-focus.ts'

/**
 * A control that is removed takes the focus with it, such as "Clear" once it has cleared, or the button of an empty list.
 * Until the returned function is called, the focus then stays in its place: in a dialog on what surrounded the control,
 * so that Tab goes on from there and Enter presses nothing else, and in a screen on the title of its page.
 */
export function keepLostFocus(): () => void {
  function onFocusOut({ target, relatedTarget }: FocusEvent): void {
    const home = target instanceof HTMLElement && target.closest('[role=dialog], [data-screen]')
    if (relatedTarget || !home) return
    const around = ancestors(target, home)
    // The control is removed only after this event.
    queueMicrotask(() => {
      const isLost = !target.isConnected && [document.body, home].includes(document.activeElement!)
      if (!isLost || !home.isConnected) return
      if (home.matches('[data-screen]')) focusScreen(pageTitle())
      else focusPlace(around.find(({ isConnected }) => isConnected))
    })
  }
  addEventListener('focusout', onFocusOut)
  return () => removeEventListener('focusout', onFocusOut)
}

export type Place = HTMLElement | null | undefined

/** For a dialog or menu that has closed, and whose opener may be gone or covered. */
export function focusWhatIsLeft(openers: readonly Place[]): void {
  const dialog = Array.from(document.querySelectorAll<HTMLElement>('[role=dialog]')).at(-1)
  const opener = openers.find((element) => element?.isConnected && element !== document.body)
  if (dialog && !dialog.contains(opener ?? null)) dialog.focus()
  else if (opener) opener.focus()
  else focusScreen(pageTitle())
}

/** The elements around one, nearest first, without the outermost. */
function ancestors(element: HTMLElement, outermost: Element): HTMLElement[] {
  const parent = element.parentElement
  return !parent || parent === outermost ? [] : [parent, ...ancestors(parent, outermost)]
}

function focusPlace(place: HTMLElement | undefined): void {
  if (!place || place.hasAttribute('tabindex')) return place?.focus()
  place.tabIndex = -1
  place.focus()
  place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true })
}
