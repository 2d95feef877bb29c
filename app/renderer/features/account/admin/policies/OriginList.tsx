/*
 * Edits a set of origins as removable chips with a text field for adding more. The list belongs to
 * the parent: adding and removing both pass a new array to `onChange`, and the chips change when
 * the parent passes it back. Only the typed text and its error are local state. Both the button
 * and the Enter key end in `add`, which validates before it reports anything.
 */
import { type KeyboardEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Chip } from '../../../../kit/controls/Chip.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { normaliseOrigin } from './policy-draft.ts'

export interface OriginListProps {
  label: string
  origins: readonly string[]
  /**
   * Checked only when adding. A longer list that comes in through `origins` is shown in full.
   */
  max: number
  disabled: boolean
  onChange: (origins: readonly string[]) => void
}

/** A list of API addresses. Each is reduced to its origin when added. */
export function OriginList({ label, origins, max, disabled, onChange }: OriginListProps) {
  const { t } = useTranslation('teamPolicy')
  const errorId = useId()
  const [text, setText] = useState('')
  const [error, setError] = useState<string>()
  const canAdd = text.trim() !== '' && !disabled

  // Each failed check returns before the text is cleared, so the person can correct what they
  // typed. With `max` at 2 and two origins listed, a third valid address sets the error and leaves
  // the field as it is.
  function add() {
    const origin = normaliseOrigin(text)
    if (!origin) return setError(t('editor.errors.origin'))
    if (origins.length >= max) return setError(t('editor.errors.tooMany', { max }))
    setError(undefined)
    setText('')
    // A duplicate clears the field but does not call `onChange`. `toSorted` works on a copy, so
    // the parent's array is not mutated, and the order does not depend on when an origin was
    // added.
    if (!origins.includes(origin)) onChange([...origins, origin].toSorted())
  }

  function addByEnter(event: KeyboardEvent) {
    // Enter during text composition confirms the input method's suggestion, so it must not add the
    // half-typed address.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    // Runs even when nothing can be added, so that Enter in this field does not submit a
    // surrounding form.
    event.preventDefault()
    if (canAdd) add()
  }

  return (
    <div role="group" aria-label={label} className="flex w-full flex-col gap-1.5">
      {origins.length > 0 && (
        <ul className="flex flex-wrap gap-1.5">
          {origins.map((origin) => (
            <li key={origin} className="flex max-w-full min-w-0">
              <Chip
                removeLabel={t('editor.removeOrigin', { origin })}
                onRemove={disabled ? undefined : () => onChange(origins.filter((kept) => kept !== origin))}
              >
                {origin}
              </Chip>
            </li>
          ))}
        </ul>
      )}
      <div className="flex gap-2">
        <Input
          aria-label={t('editor.addOrigin')}
          aria-describedby={error && errorId}
          invalid={error !== undefined}
          autoComplete="off"
          disabled={disabled}
          placeholder="https://api.example.com"
          value={text}
          onChange={({ target }) => setText(target.value)}
          onKeyDown={addByEnter}
        />
        <Button disabled={!canAdd} onClick={add}>
          {t('editor.addOrigin')}
        </Button>
      </div>
      {error && (
        <ErrorText small id={errorId}>
          {error}
        </ErrorText>
      )}
    </div>
  )
}
