import { type AriaAttributes, createContext, use } from 'react'

/** State that a `Field` passes to the control inside it. */
export const FieldContext = createContext<{ describedBy?: string; invalid: boolean; required: boolean } | null>(null)

/** Whether the form around a text field is being saved, and the text can be read only. */
export const HeldContext = createContext(false)

export interface FieldControlProps extends Pick<AriaAttributes, 'aria-describedby' | 'aria-invalid'> {
  invalid?: boolean
  required?: boolean
}

/** The accessibility attributes of a control, combined with those of the surrounding field. */
export function useFieldControl(own: FieldControlProps) {
  const field = use(FieldContext)
  const isInvalid = own.invalid || String(own['aria-invalid']) === 'true' || field?.invalid
  return {
    'aria-describedby': own['aria-describedby'] ?? field?.describedBy,
    'aria-invalid': isInvalid || undefined,
    'aria-required': own.required || field?.required || undefined,
  }
}
