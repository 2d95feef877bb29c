/*
 * Edits a text setting as a draft and submits it as a whole. The field shows the first of three
 * texts that exists: the draft, the text that is being saved, or the stored value. This way, the
 * old value does not flash up between submitting and the update of `value`.
 */
import { type KeyboardEvent, type ReactNode, useId, useState } from 'react'
import { isComposing } from '../../../commands/accelerators.ts'
import { cn } from '../../../kit/cn.ts'
import { Input } from '../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { RowError } from '../../../kit/forms/RowError.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { keepsEscape } from '../../../kit/layers/escape.ts'
import { choiceRowClass } from '../../../kit/styles.ts'
import type { RowProps } from './Row.tsx'

export interface TextFieldRowProps extends RowProps {
  value: string
  /** If this returns a promise, the field keeps showing the typed text until it settles. */
  onSubmit: (text: string) => unknown
  validate?: (text: string) => string | undefined
  placeholder?: string
  type?: 'text' | 'password' | 'url' | 'time' | 'number'
  /** For a number of a few digits. */
  short?: boolean
  /** Shown after the field. */
  action?: ReactNode
}

/** Saves on Enter and on blur; Escape discards the typed text. */
export function TextFieldRow(props: TextFieldRowProps) {
  const { settingKey, value, onSubmit, validate, placeholder, type = 'text', short, action, ...text } = props
  const id = useId()
  // Undefined means that nothing is being edited. An empty string is a real draft, with which a
  // field can be cleared.
  const [draft, setDraft] = useState<string>()
  const [saving, setSaving] = useState<string>()
  const problem = draft === undefined ? undefined : validate?.(draft)

  async function commit() {
    // An invalid draft stays in the field with its message, even on blur.
    if (draft === undefined || problem) return
    // Dropped before the wait, so that a blur after Enter finds no draft and does not submit
    // again.
    setDraft(undefined)
    // Compared with the text on its way, if there is one: while "b" is being saved over "a", a new
    // "a" must still be submitted.
    if (draft === (saving ?? value)) return
    setSaving(draft)
    await onSubmit(draft)
    // A later commit may have put its own text here, which must stay until that save is done.
    setSaving((newest) => (newest === draft ? undefined : newest))
  }

  function onKeyDown(event: KeyboardEvent) {
    // Enter and Escape during composition belong to the input method.
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Enter') void commit()
    if (event.key === 'Escape' && draft !== undefined) {
      // An Escape that discards a draft must not also act on something further up. Without a
      // draft, it passes through.
      event.stopPropagation()
      setDraft(undefined)
    }
  }

  return (
    <div className={choiceRowClass} {...(text.help && helpScope)}>
      <RowText {...text} labelId={`${id}-label`} descriptionId={`${id}-description`} />
      <div className={cn('flex max-w-full items-center gap-2', short ? 'w-28' : 'w-80 @max-lg/settings:w-full')}>
        <Input
          id={settingKey && `setting-${settingKey}`}
          type={type}
          autoComplete="off"
          placeholder={placeholder}
          aria-labelledby={`${id}-label`}
          aria-describedby={text.description ? `${id}-description` : undefined}
          invalid={Boolean(problem)}
          {...(draft !== undefined && keepsEscape)}
          value={draft ?? saving ?? value}
          onChange={({ target }) => setDraft(target.value)}
          onBlur={() => void commit()}
          onKeyDown={onKeyDown}
        />
        {action}
      </div>
      {problem && (
        <ErrorText small className="w-full">
          {problem}
        </ErrorText>
      )}
      <RowError settingKey={settingKey} />
    </div>
  )
}
