import { useState } from 'react'
import { flushSync } from 'react-dom'
import { firstControl } from '../layers/focus.ts'

export type FormErrors = Readonly<Partial<Record<string, unknown>>>
export type FormValidation = ReturnType<typeof useFormValidation>

/** Decides when a form shows its errors: once an edited field has been left, or once sending it has been tried. */
export function useFormValidation() {
  const [attempted, setAttempted] = useState(false)
  const [touched, setTouched] = useState<ReadonlySet<string>>(new Set())
  const [trackers] = useState(() => new Map<string, FieldTracker>())

  return {
    attempted,

    /** To be spread on the `Field` of that name. */
    field<Message>(name: string, error: Message) {
      const tracker =
        trackers.get(name) ??
        trackField(() => setTouched((names) => (names.has(name) ? names : new Set(names).add(name))))
      trackers.set(name, tracker)
      const { onBlur, registerField } = tracker
      return { error: attempted || touched.has(name) ? error : undefined, onBlur, registerField }
    },

    /** Whether none of the named fields has an error. Else the first that has one gets the keyboard. */
    submit(errors: FormErrors, order: readonly string[]): boolean {
      // The messages are drawn first: the field is then scrolled to with its own.
      flushSync(() => setAttempted(true))
      const faulty = order.find((name) => errors[name])
      if (faulty !== undefined) trackers.get(faulty)?.reveal()
      return faulty === undefined
    },

    resetAttempt: (): void => setAttempted(false),

    reset(): void {
      setAttempted(false)
      setTouched(new Set())
      for (const tracker of trackers.values()) tracker.forgetEdit()
    },
  }
}

type FieldTracker = ReturnType<typeof trackField>

/** Lives outside the drawn state: noting an edit draws nothing, and its functions stay the same between draws. */
function trackField(onTouched: () => void) {
  let element: HTMLElement | null = null
  let isEdited = false
  const noteEdit = () => void (isEdited = true)
  return {
    registerField: (next: HTMLElement | null): void => {
      for (const type of ['input', 'change']) {
        element?.removeEventListener(type, noteEdit)
        next?.addEventListener(type, noteEdit)
      }
      element = next
    },
    onBlur: (): void => (isEdited ? onTouched() : undefined),
    forgetEdit: (): void => void (isEdited = false),
    reveal(): void {
      if (!element) return
      element.scrollIntoView({ block: 'center' })
      const control = firstControl(element)
      if (!control) element.tabIndex = -1
      ;(control ?? element).focus({ preventScroll: true })
    },
  }
}
