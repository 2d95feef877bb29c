/*
 * A labelled number field that passes on valid input at once and keeps refused input on screen
 * with an error. The value belongs to the parent; only refused text is kept here.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { HelpId } from '#core-model/help/field-help'
import { NumberField } from '../../kit/controls/NumberField.tsx'
import { Field } from '../../kit/forms/Field.tsx'

interface NumberRowProps {
  label: string
  help: HelpId
  value: number
  min: number
  max: number
  step: number
  onApply: (value: number) => void
}

/** Applies what is typed as soon as it is within the limits. */
export function NumberRow({ label, help, value, onApply, ...limits }: NumberRowProps) {
  const { t } = useTranslation('terminal')
  const id = useId()
  const [refused, setRefused] = useState<{ text: string; insteadOf: number }>()
  // Once the value changes from outside, the refused text is out of date and gives way to it.
  if (refused && refused.insteadOf !== value) setRefused(undefined)

  function type(text: string): void {
    // Text that is no number becomes NaN, which fails both comparisons. Empty text counts as 0.
    const isValid = Number(text) >= limits.min && Number(text) <= limits.max
    setRefused(isValid ? undefined : { text, insteadOf: value })
    if (isValid) onApply(Number(text))
  }

  return (
    <Field label={label} htmlFor={id} help={help} error={refused && t('appearance.invalid')}>
      <NumberField id={id} {...limits} value={refused?.text ?? String(value)} onValueChange={type} />
    </Field>
  )
}
