import { useState } from 'react'
import { flushSync } from 'react-dom'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import type { Errors } from './config/draft.ts'
import { ADVANCED_FIELDS } from './config/fields.ts'

/** Validates a form whose advanced fields are in a collapsible section. `basicFields` are the fields above it. */
export function useAdvancedForm(startsOpen: boolean, basicFields: readonly string[]) {
  const form = useFormValidation()
  const [isAdvancedOpen, setAdvancedOpen] = useState(startsOpen)

  function check(errors: Errors): boolean {
    const order = [...basicFields, ...ADVANCED_FIELDS]
    const faulty = order.find((name) => errors[name])
    // Rendered synchronously, so that the invalid field exists and can get the focus.
    if (faulty && !basicFields.includes(faulty)) flushSync(() => setAdvancedOpen(true))
    return form.submit(errors, order)
  }
  return { form, check, isAdvancedOpen, setAdvancedOpen }
}
