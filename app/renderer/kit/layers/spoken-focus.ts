import { useScreenReader } from '../../state/screen-reader.ts'
import { focusPlace } from './lost-focus.ts'

/** Until then, whatever has opened moves the focus on. */
const SETTLED_MS = 200
/** Until then, a reader on a busy computer has taken notice. */
const NOTICED_MS = 500

/**
 * If the focused element is removed or covered by a dialog, a screen reader silently takes the next one that has the focus.
 * Until the returned function is called, a status line then says where that is.
 */
export function sayNextFocus(): () => void {
  let status = emptyStatus()
  let last: Element | undefined
  /** Those that have had the focus since something was said. */
  const left = new Set<Element>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function onFocusIn({ target }: FocusEvent): void {
    if (!useScreenReader.getState()) return
    if (last) left.add(last)
    else enterApplication(target as Element)
    last = target as Element
    status.remove()
    status = emptyStatus()
    // The lock screen hides everything beside it. Only what changes later is read aloud.
    ;(last.closest('[data-lock-root]') ?? document.body).append(status)
    clearTimeout(timer)
    timer = setTimeout(settle, SETTLED_MS)
  }

  /** If nothing has the focus, a screen reader takes the window for a document, where letters are commands. */
  function onFocusOut({ relatedTarget }: FocusEvent): void {
    if (relatedTarget || !useScreenReader.getState()) return
    // Whatever has opened or closed moves the focus on before the next frame, which is when the reader is told.
    requestAnimationFrame(() => document.activeElement === document.body && focusPlace(document.body))
  }

  function onWindowFocus({ target }: FocusEvent): void {
    if (target === window && last) enterApplication(last)
  }

  function settle(): void {
    const isGone = (element: Element) => !element.isConnected || element.closest('[aria-hidden=true]')
    if ([...left].some(isGone)) status.textContent = nameOf(document.activeElement)
    left.clear()
  }

  // The lock screen stops these events on their way back.
  addEventListener('focusin', onFocusIn, true)
  addEventListener('focusout', onFocusOut, true)
  addEventListener('focus', onWindowFocus, true)
  return () => {
    clearTimeout(timer)
    removeEventListener('focusin', onFocusIn, true)
    removeEventListener('focusout', onFocusOut, true)
    removeEventListener('focus', onWindowFocus, true)
    status.remove()
  }
}

/**
 * A screen reader takes a window that it enters for a document, where letters are commands, until it hears that an
 * application has the focus. So it is told first that the window itself has it. The keyboard stays where it is.
 */
function enterApplication(focused: Element): void {
  if (focused.matches('body, input, textarea, [aria-activedescendant]')) return
  focused.ariaActiveDescendantElement = document.body
  setTimeout(() => {
    if (focused.ariaActiveDescendantElement === document.body) focused.ariaActiveDescendantElement = null
  }, NOTICED_MS)
}

function emptyStatus(): HTMLElement {
  const status = document.createElement('p')
  status.role = 'status'
  // Keeps it from being hidden behind dialogs.
  status.ariaLive = 'polite'
  status.className = 'sr-only'
  return status
}

function nameOf(focused: Element | null): string {
  if (!(focused instanceof HTMLElement) || focused === document.body) return ''
  const label = focused instanceof HTMLInputElement ? focused.labels?.[0] : focused.matches('h1, button') && focused
  const place = focused.parentElement?.closest('section[aria-label], [role=dialog]')
  const title = document.getElementById(place?.getAttribute('aria-labelledby') ?? '')
  const names = [place?.ariaLabel ?? title?.textContent, focused.ariaLabel ?? (label && label.innerText)]
  return [...new Set(names)].filter(Boolean).join(', ')
}
