import type { KeyboardEvent } from 'react'

const CONTROL =
  ':is(input, select, textarea, button, [role=combobox], [role=spinbutton], [tabindex]):not([tabindex="-1"], :disabled)'

/** The controls that Tab reaches inside an element. */
export const controls = (within: Element | null): HTMLElement[] =>
  [...(within?.querySelectorAll<HTMLElement>(CONTROL) ?? [])].filter((control) => control.checkVisibility())

export const firstControl = (within: Element | null): HTMLElement | undefined => controls(within)[0]

/** The first control of a form field; links and buttons above the fields are skipped. */
export const firstField = (within: Element | null) => firstControl(within?.querySelector('[data-field]') ?? null)

/**
 * For the control that gets the first focus where there is no field. React's `autoFocus` runs too early for a dialog
 * above another one, which takes the focus back.
 */
export const takesKeys = { 'data-takes-keys': '' }

let focusInPage: Element | null = null

/**
 * Call this when a menu or dialog opens. Returns the elements that can get the focus back, best first. The currently
 * focused one may be gone by then if it belongs to another menu or dialog.
 */
export function noteFocus(): HTMLElement[] {
  const focused = document.activeElement
  if (!focused?.closest('[role=dialog], [role=menu]')) focusInPage = focused
  return [focused, focusInPage].filter((element) => element instanceof HTMLElement)
}

/** For `onMouseDown`: a click then does not take the focus from the field or terminal that is being typed into. */
export const keepFocus = (event: Pick<Event, 'preventDefault'>): void => event.preventDefault()

/**
 * For a container that gets the focus when clicked: what is typed or pasted then still goes to its form. The same for a
 * button, on which a screen reader leaves the focus once it has read it.
 */
export function typeIntoField({ key, ctrlKey, metaKey, target, currentTarget }: KeyboardEvent<HTMLElement>): void {
  const mayCopy = (ctrlKey || metaKey) && getSelection()?.isCollapsed === false
  const isOnButton = target instanceof HTMLButtonElement && key.length === 1 && key !== ' '
  if ((target !== currentTarget && !isOnButton) || key === 'Tab' || key === 'Shift' || mayCopy) return
  const fields = Array.from(currentTarget.querySelectorAll<HTMLInputElement>('input:not([type=checkbox])'))
  ;(fields.find(({ value }) => value === '') ?? fields.at(-1))?.focus()
}
