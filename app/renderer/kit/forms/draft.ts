import { useState } from 'react'

/** The values of a form while it is being edited. */
export function useDraft<Values extends object>(initial: Values) {
  const [start] = useState(initial)
  const [values, setValues] = useState(initial)
  const change = (some: Partial<Values>): void => setValues((before) => ({ ...before, ...some }))
  return {
    values,
    change,
    /** Whether any value differs from the initial one. */
    isChanged: (Object.keys(start) as (keyof Values)[]).some((name) => values[name] !== start[name]),
    /** Props for the control of that value. */
    bind: <Name extends keyof Values>(name: Name) => ({
      value: values[name],
      onValueChange: (value: Values[Name]): void => setValues((before) => ({ ...before, [name]: value })),
    }),
  }
}

/** Only the edited fields. The stored record may have newer values in all others. */
export function editedFields<Fields extends object>(fields: Fields, initial: Partial<Fields>): Partial<Fields> {
  const edited: Partial<Fields> = {}
  for (const name in fields) if (fields[name] !== initial[name]) edited[name] = fields[name]
  return edited
}
