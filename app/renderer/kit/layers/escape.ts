import { isComposing } from '../../commands/accelerators.ts'

/**
 * Props for a control that currently handles Escape itself. Dialogs and popovers get the key before any control does,
 * so stopping the event in the control is too late.
 */
export const keepsEscape = { 'data-keeps-escape': '' }

/** Whether an input method or the focused control handles this Escape, so that it must not close anything. */
export function isEscapeTaken(event: KeyboardEvent): boolean {
  const { target } = event
  return isComposing(event) || (target instanceof Element && target.closest('[data-keeps-escape]') !== null)
}
