import type { ChangeEvent, ComponentProps } from 'react'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import { Input } from './Input.tsx'

export interface SecretInputProps extends Omit<ComponentProps<typeof Input>, 'onChange' | 'type'> {
  /** For a stored secret this is its placeholder, which is returned unchanged unless edited. */
  value: string
  onValueChange: (text: string) => void
}

/**
 * The first edit of a stored secret replaces all of it, so that the placeholder's bullets never become part of a
 * secret.
 */
export function SecretInput({ value, onValueChange, ...props }: SecretInputProps) {
  function change({ target, nativeEvent }: ChangeEvent<HTMLInputElement>): void {
    if (value !== SECRET_PLACEHOLDER) onValueChange(target.value)
    else onValueChange((nativeEvent instanceof InputEvent && nativeEvent.data) || target.value.replaceAll('•', ''))
  }
  return <Input type="password" autoComplete="off" {...props} value={value} onChange={change} />
}
