/*
 * An input for a list of tag names, with chips for the chosen names and for suggestions. The
 * parent owns the list and receives a new array on each change, while only the half-typed text is
 * kept here. Enter, a comma, leaving the field and clicking a suggestion all go through the same
 * function, which applies the limit and refuses duplicates.
 */
import { type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../../../commands/accelerators.ts'
import { Chip } from '../../../../kit/controls/Chip.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'

export interface TagInputProps {
  id: string
  value: readonly string[]
  onChange: (names: readonly string[]) => void
  suggestions: readonly string[]
}

/** The limits of a host's tags and of a tag's name. */
const MAX_TAGS = 64
const MAX_NAME_LENGTH = 64
/** The others appear after typing a few letters. */
const SHOWN_SUGGESTIONS = 8

export function TagInput({ id, value, onChange, suggestions }: TagInputProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  // Case is ignored: once "Prod" is chosen, "prod" is neither offered nor added.
  const has = (name: string) => value.some((other) => other.toLowerCase() === name.toLowerCase())
  // Empty text is part of every name, so an untouched field offers all names not yet chosen.
  const offered = suggestions.filter((name) => !has(name) && name.toLowerCase().includes(text.trim().toLowerCase()))

  function add(typed: string): void {
    const name = typed.trim()
    // With a full list the text stays in the field instead of being lost.
    if (name === '' || value.length >= MAX_TAGS) return
    // A duplicate changes nothing in the list, but the text is still cleared.
    if (!has(name)) onChange([...value, name])
    setText('')
  }

  function onKeyDown(event: KeyboardEvent): void {
    // While an input method is composing, Enter confirms the composed characters and must not add
    // a tag.
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Backspace' && text === '') onChange(value.slice(0, -1))
    if (event.key !== 'Enter' && event.key !== ',') return
    // Keeps the comma out of the text, and keeps Enter from submitting a surrounding form.
    event.preventDefault()
    add(text)
  }

  return (
    <>
      {value.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {value.map((tag) => (
            <Chip
              key={tag}
              selected
              removeLabel={t('tags.remove', { tag })}
              onRemove={() => onChange(value.filter((other) => other !== tag))}
            >
              {tag}
            </Chip>
          ))}
        </div>
      )}
      <Input
        id={id}
        autoComplete="off"
        maxLength={MAX_NAME_LENGTH}
        placeholder={t('tags.placeholder')}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => add(text)}
      />
      {offered.length > 0 && (
        // Blurring the field would add the half-typed name before the clicked one.
        <div className="flex flex-wrap gap-1.5" onMouseDown={(event) => event.preventDefault()}>
          {offered.slice(0, SHOWN_SUGGESTIONS).map((name) => (
            <Chip key={name} onClick={() => add(name)}>
              {name}
            </Chip>
          ))}
        </div>
      )}
    </>
  )
}
