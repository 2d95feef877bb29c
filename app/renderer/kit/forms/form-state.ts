import { type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { useFormValidation } from './form-validation.ts'
import { useSubmit } from './submit.ts'

/** Gets the values as they are and as they were at first: `editedFields` tells them apart. */
type Request<Values> = (values: Values, initial: Values) => unknown

interface FormOptions<Values, Errors> {
  /** The initial values: plain data, which is compared by its content. */
  values: Values
  /** The message of each invalid field. Its keys are in the order of the form: the first invalid field gets the focus. */
  validate?: (values: Values) => Errors
  /** Called with valid values only. If it rejects, the form shows the error, or else a toast once the form is gone. */
  submit: Request<Values>
  /** Makes an invalid field visible, for instance by opening the section that it is in. */
  reveal?: (name: string) => void
  viewOnly?: boolean
}

type Named<Type> = Extract<keyof Type, string>

/** The state of a form, as props for the components that it is made of. */
export function useForm<Values extends object, Errors extends Partial<Record<string, ReactNode>>>(
  options: FormOptions<Values, Errors>,
) {
  const { validate, reveal, viewOnly = false } = options
  const [{ values, initial }, setState] = useState({ values: options.values, initial: options.values })
  const validation = useFormValidation()
  const errors: Partial<Record<string, ReactNode>> = validate?.(values) ?? {}
  const request = useSubmit(!viewOnly, async (send: Request<Values>) => send(values, initial))
  const { isBusy, error } = request
  const dirty = !viewOnly && Object.keys(editedFields(values, initial)).length > 0

  const change = (some: Partial<Values>): void =>
    setState((before) => ({ ...before, values: { ...before.values, ...some } }))

  /** Props for a control. */
  const bind = <Name extends keyof Values>(name: Name) => ({
    value: values[name],
    onValueChange: (value: Values[Name]): void => change({ [name]: value } as unknown as Partial<Values>),
  })

  /** Props for a `Field` around a control. */
  const check = (name: Named<Values> | Named<Errors>) => validation.field(name, errors[name])

  /** Sends the form, or makes another request with its values, for which only the named fields must be valid. */
  function submit(send: Request<Values> = options.submit, names: readonly string[] = Object.keys(errors)): void {
    const faulty = names.find((name) => errors[name])
    // Rendered synchronously, so that the field exists and can get the focus.
    if (faulty !== undefined && reveal) flushSync(() => reveal(faulty))
    if (validation.submit(errors, names)) request.submit(send)
  }
  const onSubmit = (): void => submit()

  return {
    values,
    errors,
    change,
    bind,
    check,
    /** Props for a `TextField`, or another field that contains its control. */
    field: <Name extends Named<Values>>(name: Name) => ({ ...bind(name), ...check(name) }),
    submit,
    isBusy,
    error,
    /** Starts anew, with other initial values if they are given. */
    reset(next = initial): void {
      setState({ values: next, initial: next })
      validation.reset()
    },
    /** Props for a `FormDialog`. */
    dialog: { onSubmit, busy: isBusy, error, dirty },
    /** Props for an `EditorPanel`, and for the `FullForm` or `Wizard` in it. */
    panel: { dirty, viewOnly },
    fullForm: { onSubmit, busy: isBusy, error, readOnly: viewOnly },
    wizard: { validation, errors, onFinish: (): void => request.submit(options.submit), busy: isBusy, error },
  }
}

/** Only the edited fields. The stored record may have newer values in all others. */
export function editedFields<Fields extends object>(fields: Fields, initial: Partial<Fields>): Partial<Fields> {
  const edited: Partial<Fields> = {}
  for (const name in fields) if (!isSame(fields[name], initial[name])) edited[name] = fields[name]
  return edited
}

const isSame = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b)
