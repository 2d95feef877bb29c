import type { FocusEvent, KeyboardEvent } from 'react'
import type { HelpId } from '#core-model/help/field-help'

/** Props for the element around a control and its `InfoTip`: F1 anywhere inside opens the tip. */
export const helpScope = {
  'data-help-scope': '',
  onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'F1' || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    if (!toggleHelp(event.currentTarget)) return
    event.preventDefault()
    event.stopPropagation()
  },
  onFocus({ target, currentTarget }: FocusEvent) {
    if (target !== currentTarget && !target.hasAttribute('data-help')) target.setAttribute('aria-keyshortcuts', 'F1')
  },
}

/** A scope whose tip is elsewhere, such as in a heading for a wizard's step or for the buttons of every row. */
export const helpScopeOf = (help: HelpId) => ({ ...helpScope, 'data-help-scope': help })

/** The action "help.field". Returns false if there is no help, so that the focused control gets the key. */
export const toggleFocusedHelp = (): boolean => toggleHelp(document.activeElement?.closest('[data-help-scope]'))

function toggleHelp(scope: Element | null | undefined): boolean {
  const help = scope?.getAttribute('data-help-scope')
  const button = help
    ? document.querySelector<HTMLElement>(`[data-help="${help}"]`)
    : scope?.querySelector<HTMLElement>('[data-help]')
  button?.click()
  return Boolean(button)
}
