import { type KeyboardEvent, useRef } from 'react'
import { isComposing } from '../../commands/accelerators.ts'
import { Input } from '../../kit/controls/Input.tsx'
import { keepsEscape } from '../../kit/layers/escape.ts'

interface RenameFieldProps {
  label: string
  name: string
  className?: string
  /** By Enter or by leaving the field. The field may stay, when the name was refused. */
  onCommit: (name: string) => void
  onCancel: () => void
}

/** A name that is edited where it stands. No key pressed in it reaches the window's shortcuts or what lies around it. */
export function RenameField({ label, name, className, onCommit, onCancel }: RenameFieldProps) {
  // Taking the field away makes it lose the focus, which must neither save after Escape nor save twice after Enter.
  const isSettled = useRef(false)

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    event.stopPropagation()
    isSettled.current = (event.key === 'Enter' || event.key === 'Escape') && !isComposing(event.nativeEvent)
    if (!isSettled.current) return
    // The focus may move on at once, and the key must not be typed there.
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
      onFocus={({ target }) => target.select()}
      onKeyDown={onKeyDown}
      onBlur={({ target }) => isSettled.current || onCommit(target.value)}
      className={className}
    />
  )
}
