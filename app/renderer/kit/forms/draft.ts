import { useState } from 'react'

/** The values of a form while it is being filled in. */
export function useDraft<Values extends object>(initial: Values) {
  const [start] = useState(initial)
  const [values, setValues] = useState(initial)
  const change = (some: Partial<Values>): void => setValues((before) => ({ ...before, ...some }))
  return {
    values,
    change,
    /** Compared with the values that it began with, member by member. */
    isChanged: (Object.keys(start) as (keyof Values)[]).some((name) => values[name] !== start[name]),
    /** To be spread on the control of that value. */
    bind: <Name extends keyof Values>(name: Name) => ({
      value: values[name],
      onValueChange: (value: Values[Name]): void => setValues((before) => ({ ...before, [name]: value })),
    }),
  }
}

/** What was edited. The store may have every other field newer than the form. */
export function editedFields<Fields extends object>(fields: Fields, initial: Partial<Fields>): Partial<Fields> {
  const edited: Partial<Fields> = {}
  for (const name in fields) if (fields[name] !== initial[name]) edited[name] = fields[name]
  return edited
}
