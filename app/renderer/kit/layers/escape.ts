import { isComposing } from '../../commands/accelerators.ts'

/**
 * Marks a control that has a use of its own for Escape just now. Dialogs and popovers hear the key before any
 * control does, so stopping it in the control is too late.
 */
export const keepsEscape = { 'data-keeps-escape': '' }

/** Whether this Escape belongs to an input method or to the focused control, and so closes nothing. */
export function isEscapeTaken(event: KeyboardEvent): boolean {
  const { target } = event
  return isComposing(event) || (target instanceof Element && target.closest('[data-keeps-escape]') !== null)
}
