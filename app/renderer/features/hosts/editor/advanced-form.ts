import { useState } from 'react'
import { flushSync } from 'react-dom'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { ADVANCED_FIELDS } from './config/fields.ts'
import type { Errors } from './config/validation.ts'

/** The validation of a full form whose advanced fields lie behind a disclosure. `basicFields` stand above it. */
export function useAdvancedForm(startsOpen: boolean, basicFields: readonly string[]) {
  const form = useFormValidation()
  const [isAdvancedOpen, setAdvancedOpen] = useState(startsOpen)

  function check(errors: Errors): boolean {
    const order = [...basicFields, ...ADVANCED_FIELDS]
    const faulty = order.find((name) => errors[name])
    // Drawn at once, so that the faulty field is there to take the focus.
    if (faulty && !basicFields.includes(faulty)) flushSync(() => setAdvancedOpen(true))
    return form.submit(errors, order)
  }
  return { form, check, isAdvancedOpen, setAdvancedOpen }
}
