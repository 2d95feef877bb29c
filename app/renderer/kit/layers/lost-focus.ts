import { focusScreen, pageTitle } from '../screens/screen-focus.ts'

/**
 * A control that is removed takes the focus with it, such as "Clear" once it has cleared, or the button of an empty list,
 * and so does one that is disabled, such as "−" at the lowest value. Until the returned function is called, the focus then
 * stays in its place: on what surrounded the control, so that Tab goes on from there and Enter presses nothing else. Only
 * from a removed one of a screen does it go to the title of the page.
 */
export function keepLostFocus(): () => void {
  function onFocusOut({ target, relatedTarget }: FocusEvent): void {
    const home = target instanceof HTMLElement && target.closest('[role=dialog], [data-screen]')
    if (relatedTarget || !home) return
    const around = ancestors(target, home)
    // A removed control leaves the page only after this event.
    queueMicrotask(() => {
      const isGone = !target.isConnected
      const isLost = (isGone || target.matches(':disabled')) && [document.body, home].includes(document.activeElement!)
      if (!isLost || !home.isConnected) return
      if (isGone && home.matches('[data-screen]')) focusScreen(pageTitle())
      else focusPlace(around.find(({ isConnected }) => isConnected))
    })
  }
  addEventListener('focusout', onFocusOut)
  return () => removeEventListener('focusout', onFocusOut)
}

/**
 * A click on a button leaves the keyboard in the terminal: who types on would otherwise press that button with the next
 * blank. The same for the button of an open popover, which gives the keyboard back when it closes. The main navigation
 * leads away from the terminal.
 */
export function keepTerminalFocus(): () => void {
  function onMouseDown(event: MouseEvent): void {
    const button = event.target instanceof Element && event.target.closest('button')
    if (!button || button.draggable || button.closest('nav')) return
    if (focusedTerminal() || button.matches('[aria-haspopup][data-state=open]')) event.preventDefault()
  }
  addEventListener('mousedown', onMouseDown)
  return () => removeEventListener('mousedown', onMouseDown)
}

export function focusedTerminal(): HTMLElement | undefined {
  const focused = document.activeElement
  return focused instanceof HTMLElement && focused.closest('.xterm') ? focused : undefined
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

/** Only while it has the focus: a click in it would otherwise bring Tab back to its first control. */
export function focusPlace(place: HTMLElement | undefined): void {
  if (!place || place.hasAttribute('tabindex')) return place?.focus()
  place.tabIndex = -1
  place.focus()
  place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true })
}
