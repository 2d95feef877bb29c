import { type KeyboardEvent, useRef } from 'react'
import { isComposing } from '../../commands/accelerators.ts'
import { Input } from '../../kit/controls/Input.tsx'
import { keepsEscape } from '../../kit/layers/escape.ts'
import { MAX_NAME_LENGTH } from '../../validation/fields.ts'

interface RenameFieldProps {
  label: string
  name: string
  className?: string
  /** Called on Enter and on blur. If the name is refused, the field may stay. */
  onCommit: (name: string) => void
  onCancel: () => void
}

/** Edits a name in place. Keys pressed in it do not reach shortcuts or surrounding elements. */
export function RenameField({ label, name, className, onCommit, onCancel }: RenameFieldProps) {
  // Removing the field triggers a blur, which must neither save after Escape nor save again after Enter.
  const isSettled = useRef(false)

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    event.stopPropagation()
    isSettled.current = (event.key === 'Enter' || event.key === 'Escape') && !isComposing(event.nativeEvent)
    if (!isSettled.current) return
    // The focus may move at once, and the key must not be typed there.
    event.preventDefault()
    if (event.key === 'Enter') onCommit(event.currentTarget.value)
    else onCancel()
  }

  return (
    <Input
      autoFocus
      aria-label={label}
      data-shortcuts="local"
      {...keepsEscape}
      defaultValue={name}
      maxLength={MAX_NAME_LENGTH}
      onFocus={({ target }) => target.select()}
      onKeyDown={onKeyDown}
      onBlur={({ target }) => isSettled.current || onCommit(target.value)}
      className={className}
    />
  )
}
