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
