import { type ReactNode, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { useCloseOnLock } from '../../state/lock.ts'
import { useFormValidation } from './form-validation.ts'
import { useSubmit } from './submit.ts'

/** Gets the values as they are and as they were at first: `editedFields` tells them apart. */
type Request<Values> = (values: Values, initial: Values) => unknown

interface FormOptions<Values, Faults> {
  /** The initial values: plain data and sets, which are compared by content. */
  values: Values
  /** The message of each invalid field. Its keys are in the order of the form: the first invalid field gets the focus. */
  validate?: (values: Values) => Faults
  /** Called with valid values only. If it rejects, the form shows the error, or else a toast once the form is gone. */
  submit: Request<Values>
  /**
   * Texts that the lock clears. The form cannot be sent before each was entered again: a key would otherwise be made
   * without its passphrase.
   */
  secrets?: readonly Extract<keyof Values, string>[]
  /** Makes an invalid field visible, for instance by opening the section that it is in. */
  reveal?: (name: string) => void
  /** Whether the record cannot be changed. What was typed until then stays in the form, but cannot be saved. */
  viewOnly?: boolean
  /** Whether there is input that is not among the values. */
  hasMore?: boolean
}

type Errors = Partial<Record<string, ReactNode>>
type Named<Type> = Extract<keyof Type, string>

export type FormState<Values extends object, Faults extends Errors = Record<never, never>> = ReturnType<
  typeof useForm<Values, Faults>
>

/** The state of a form, as props for the components that it is made of. */
export function useForm<Values extends object, Faults extends Errors = Errors>(options: FormOptions<Values, Faults>) {
  const { validate, secrets = [], reveal, viewOnly: isFixed = false, hasMore = false } = options
  const { t } = useTranslation('forms')
  const [{ values, initial }, setState] = useState({ values: options.values, initial: options.values })
  const validation = useFormValidation()
  const faults: Partial<Faults> = validate?.(values) ?? {}
  const [cleared, setCleared] = useState<readonly string[]>([])
  const errors: Errors = { ...faults, ...Object.fromEntries(cleared.map((name) => [name, t('errors.clearedByLock')])) }
  const request = useSubmit(!isFixed, async (by: Request<Values>) => by(values, initial))
  const [isOtherSent, setOther] = useState(false)
  const dirty = hasMore || Object.keys(editedFields(values, initial)).length > 0
  const viewOnly = isFixed && !dirty
  const error = isFixed && dirty ? t('accessLost') : request.error

  const noteEntered = (entered: readonly string[]): void => {
    if (cleared.length > 0) setCleared(cleared.filter((name) => !entered.includes(name)))
  }
  useCloseOnLock(() => {
    const typed = secrets.filter((name) => values[name])
    const empty = Object.fromEntries(typed.map((name) => [name, '']))
    setState((before) => ({ ...before, values: { ...before.values, ...empty } }))
    setCleared((names) => [...names, ...typed])
  })

  /** Props for a control. */
  const bind = <Name extends keyof Values>(name: Name) => ({
    value: values[name],
    onValueChange: (value: Values[Name]): void => {
      setState((before) => ({ ...before, values: { ...before.values, [name]: value } }))
      noteEntered([String(name)])
    },
  })

  /** Props for a `Field` around a control. */
  const check = (name: Named<Values> | Named<Faults>) => validation.field(name, errors[name])

  function send(by: Request<Values>, names: readonly string[] = Object.keys(errors), isOther = false): void {
    if (request.isBusy) return
    const faulty = names.find((name) => errors[name])
    // Rendered synchronously, so that the field exists and can get the focus.
    if (faulty !== undefined && reveal) flushSync(() => reveal(faulty))
    if (!validation.submit(errors, names)) return
    setOther(isOther)
    request.submit(by)
  }
  const onSubmit = (): void => send(options.submit)
  const busy = request.isBusy && !isOtherSent

  return {
    values,
    errors: faults,
    change: (some: Partial<Values>): void => {
      setState((before) => ({ ...before, values: { ...before.values, ...some } }))
      noteEntered(Object.keys(some))
    },
    bind,
    check,
    /** Props for a `TextField`, or another field that contains its control. */
    field: <Name extends Named<Values>>(name: Name) => ({ ...bind(name), ...check(name) }),
    /** Sends the form, if need be by another request, for which only the named fields must be valid. */
    submit: (by = options.submit, names?: readonly string[]): void => send(by, names),
    /** Props for a second button, with a request of its own, for which only the named fields must be valid. */
    button: (by: Request<Values>, names?: readonly string[]) => ({
      busy: request.isBusy && isOtherSent,
      onClick: (): void => send(by, names, true),
    }),
    isBusy: request.isBusy,
    error,
    /** Starts anew, with other initial values if they are given. */
    reset: (next = initial): void => {
      setState({ values: next, initial: next })
      setCleared([])
      validation.reset()
    },
    /** Takes over a newer version of what the form was opened with, under what was edited since. */
    rebase: (next: Values): void =>
      setState((before) => ({ values: { ...next, ...editedFields(before.values, before.initial) }, initial: next })),
    /** Props for a `FormDialog`. */
    dialog: { onSubmit, busy, error, dirty },
    /** Props for an `EditorPanel`, and for the `FullForm` or `Wizard` in it. */
    panel: { dirty, viewOnly },
    fullForm: { onSubmit, busy, error, readOnly: viewOnly },
    // Its steps were checked one by one.
    wizard: { validation, errors, onFinish: (): void => send(options.submit, []), busy, error },
  }
}

/** Only the edited fields. The stored record may have newer values in all others. */
export function editedFields<Fields extends object>(fields: Fields, initial: Partial<Fields>): Partial<Fields> {
  const edited: Partial<Fields> = {}
  for (const name in fields) if (!isSame(fields[name], initial[name])) edited[name] = fields[name]
  return edited
}

const isSame = (a: unknown, b: unknown): boolean => a === b || contentOf(a) === contentOf(b)

/** What was removed and added again comes last in its object or set, which changes nothing. */
const contentOf = (value: unknown): string | undefined =>
  JSON.stringify(value, (_, part: unknown) => {
    if (typeof part !== 'object' || part === null || Array.isArray(part)) return part
    const members = part instanceof Set ? Array.from(part, (member) => [String(member), true]) : Object.entries(part)
    return Object.fromEntries(members.sort(([a], [b]) => (a < b ? -1 : 1)))
  })
