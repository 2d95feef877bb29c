import { useState } from 'react'
import { flushSync } from 'react-dom'
import { firstControl } from '../layers/focus.ts'

export type FormErrors = Readonly<Partial<Record<string, unknown>>>
export type FormValidation = ReturnType<typeof useFormValidation>

/** Decides when the error of a field shows: after it was edited and has lost the focus, or after it was checked. */
export function useFormValidation() {
  const [shown, setShown] = useState<ReadonlySet<string>>(new Set())
  const [trackers] = useState(() => new Map<string, FieldTracker>())

  const show = (...names: readonly string[]): void =>
    setShown((before) => (names.every((name) => before.has(name)) ? before : new Set([...before, ...names])))

  return {
    /** Props for the `Field` of that name. */
    field<Message>(name: string, error: Message) {
      const tracker = trackers.get(name) ?? trackField(() => show(name))
      trackers.set(name, tracker)
      const { onBlur, registerField } = tracker
      return { error: shown.has(name) ? error : undefined, onBlur, registerField }
    },

    /** Returns whether none of the named fields has an error. Otherwise focuses the first one that has. */
    submit(errors: FormErrors, order: readonly string[]): boolean {
      // The messages are rendered first, so that the field is scrolled into view together with its own.
      flushSync(() => {
        // A field that appears only after this was not checked yet.
        show(...order.filter((name) => errors[name] || trackers.has(name)))
      })
      const faulty = order.find((name) => errors[name])
      if (faulty !== undefined) trackers.get(faulty)?.reveal()
      return faulty === undefined
    },

    reset(): void {
      setShown(new Set())
      for (const tracker of trackers.values()) tracker.forgetEdit()
    },
  }
}

type FieldTracker = ReturnType<typeof trackField>

/** Kept outside React state: an edit causes no render, and the handlers are stable. */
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
