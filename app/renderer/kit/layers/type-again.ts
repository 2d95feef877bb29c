import { controls } from './focus.ts'
import { isEditable } from './key-target.ts'
import { noteTyping } from './keyboard.ts'

// Does what the browser would have done, had it got the keys now: at an event that a page has made, it does nothing.

/** At once, since a search draws its results at every change. */
export function typeText(text: string, focused: Element): void {
  noteTyping(focused, { key: text, timeStamp: performance.now() })
  if (isEditable(focused)) document.execCommand('insertText', false, text)
  else
    for (const key of text)
      focused.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
}

/** A key without text. */
export function pressKey(event: KeyboardEvent, focused: Element): void {
  const { key, shiftKey } = event
  if (!focused.dispatchEvent(new KeyboardEvent('keydown', event))) return
  if (key === 'Tab') focusNext(focused, shiftKey ? -1 : 1)
  else if (key === 'Backspace') document.execCommand('delete')
  else if (key === 'Enter' && focused instanceof HTMLInputElement) submitForm(focused.form)
}

function focusNext(focused: Element, step: 1 | -1): void {
  const all = controls(focused.closest<HTMLElement>('[role=dialog]') ?? document.body)
  all[all.indexOf(focused as HTMLElement) + step]?.focus()
}

function submitForm(form: HTMLFormElement | null): void {
  const button = Array.from(form?.elements ?? []).find((element) => element.matches('[type=submit]'))
  if (button instanceof HTMLElement) button.click()
  else form?.requestSubmit()
}
