/*
 * Joins a `Field` and an `Input` under one generated id, so that the label belongs to the input.
 * The props are split between the two, and changes are reported as plain text instead of events.
 */
import { type ComponentProps, useId } from 'react'
import { Input } from '../controls/Input.tsx'
import { type FieldProps, Field } from './Field.tsx'
import type { InheritedHintProps } from './InheritedHint.tsx'

type InputProps = Pick<
  ComponentProps<'input'>,
  | 'type'
  | 'inputMode'
  | 'step'
  | 'autoComplete'
  | 'autoFocus'
  | 'placeholder'
  | 'disabled'
  | 'spellCheck'
  | 'readOnly'
  | 'className'
  | 'maxLength'
  | 'onPaste'
  | 'onKeyDown'
>

export interface TextFieldProps
  extends Omit<FieldProps, 'htmlFor' | 'children' | keyof InheritedHintProps>, InputProps {
  value: string
  onValueChange: (text: string) => void
}

/** A `Field` around an `Input`. */
export function TextField(props: TextFieldProps) {
  // Whatever is not taken out here reaches the `Input`, so a new prop meant for the `Field` has to
  // be named in this list. Callers can override `autoComplete`, which stands before the spread,
  // but not `onChange`, which stands after it.
  const { label, help, hint, error, required, onBlur, registerField, onValueChange, ...input } = props
  const id = useId()
  return (
    <Field
      htmlFor={id}
      label={label}
      help={help}
      hint={hint}
      error={error}
      required={required}
      onBlur={onBlur}
      registerField={registerField}
    >
      <Input id={id} autoComplete="off" {...input} onChange={({ target }) => onValueChange(target.value)} />
    </Field>
  )
}
