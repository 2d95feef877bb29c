/*
 * Holds the address and the organising fields that the host wizard and the full form share. Both
 * parts read the draft from the editing object and write patches back through the form's change.
 * The address field can also take a whole connect command and distribute it over address, label,
 * config and jump hosts. Tags are edited as plain names by a small input that keeps only the text
 * being typed, while the chosen names stay with the parent.
 */
import { type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { parseConnectInput } from '#core-model/connect/connect-input'
import { OS_CATALOG, OS_IDS, canonicalOsId, resolveOs } from '#core-model/hosts/os-catalogue'
import { TAG_NAME_MAX } from '#core-model/records/record-name'
import { matcherOf } from '#core-model/text/search'
import { isComposing } from '../../../commands/accelerators.ts'
import { compareNames } from '../../../format/collate.ts'
import { Chip } from '../../../kit/controls/Chip.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { pastedLine } from '../../../kit/controls/paste-line.ts'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { OsIcon } from '../../../kit/display/OsIcon.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { useTags } from '../../../state/entities.ts'
import { linkedGroupId } from '../../../state/ssh-config-link.ts'
import { prefillOf } from '../model/prefill.ts'
import { PortField } from './config/SignInFields.tsx'
import { GroupPicker } from './GroupPicker.tsx'
import { type HostEditing, changeTags, shownTagNames } from './host-editing.ts'

/**
 * Stands for "no override" in the combobox, which needs a string. It shares the list with OS_IDS,
 * so it must differ from those ids, and canonicalOsId receives it when it is chosen.
 */
const AUTO = '__auto__'

/**
 * The label and the address are read-only for a host from an included file, and spread refuses to
 * change such a host as well.
 */
export function AddressFields({ editing: { form, entry, stored } }: { editing: HostEditing }) {
  const { t } = useTranslation('hosts')
  /** Colleagues send whole commands. Returns whether the text says more than an address. */
  function spread(text: string): boolean {
    const read = parseConnectInput(text)
    // Text that cannot be parsed, or that is nothing more than the address, is left alone. If
    // "web1" is read as the address "web1", the result is false and the paste or key press
    // proceeds normally.
    if (entry?.readOnly || !read.ok || read.link.address === text) return false
    const { address, config, jump = [] } = prefillOf(read.link)
    const { label, config: own } = form.values
    // An existing label is kept and an empty one takes the address. Parsed settings win over the
    // draft's own, and settings the command does not mention remain. The jump list is replaced
    // even when the command has none, so old jump hosts do not linger.
    form.change({ address, label: label || address, config: { ...own, ...config }, jump })
    return true
  }
  // Typed text is spread only while the address field has an error, so an entry that passes
  // validation stays as it was typed.
  const spreadTyped = () => form.errors.address !== undefined && spread(form.values.address)
  const bound = (name: 'label' | 'address') => ({
    label: t(`editor.${name}`),
    help: `host.${name}` as const,
    required: true,
    readOnly: entry?.readOnly,
    ...form.field(name),
  })
  // Kept in a variable because the blur handler below replaces the field's own one and has to call
  // it afterwards.
  const address = bound('address')
  // A paste is cancelled only after spread has taken the text. Otherwise the browser would also
  // insert the raw command into the field that was just filled in.
  return (
    <>
      {/* The dialog selects the name that it proposes for a new host. */}
      <TextField {...bound('label')} autoFocus={stored !== null} />
      <TextField
        {...address}
        placeholder="web1.example.com"
        spellCheck={false}
        onPaste={(event) => spread(pastedLine(event)) && event.preventDefault()}
        // Enter shows what was understood, and saves only then.
        onKeyDown={(event) => event.key === 'Enter' && spreadTyped() && event.preventDefault()}
        onBlur={() => {
          spreadTyped()
          address.onBlur()
        }}
      />
      <PortField />
    </>
  )
}

export function OrganiseFields({ editing }: { editing: HostEditing }) {
  const { t } = useTranslation('hosts')
  const { records, stored, link, entry } = editing
  const { values: draft, change, bind, check } = editing.form
  // Names pass through shownTagNames on the way to the input and through changeTags on the way
  // back, both with this list. It is empty until the tags have loaded.
  const { data: tags = [] } = useTags(records.vaultId)
  // The override is blanked here so that the hint tells what was detected, even when the stored
  // host has an override.
  const detected = resolveOs({ ...stored, osOverride: undefined })
  // The draft's override replaces the stored one, also when it is null. Going back to automatic
  // therefore changes the icon at once, before saving.
  const shown = resolveOs({ ...stored, osOverride: draft.osOverride ?? undefined })
  const osHint = detected ? t('editor.osDetected', { name: detected.label }) : t('editor.osNotDetected')
  return (
    <>
      <Field
        label={t('editor.group')}
        htmlFor="host-group"
        help="host.group"
        hint={entry && t('sshConfig.noMove')}
        {...check('parentGroupId')}
      >
        <GroupPicker
          id="host-group"
          records={records}
          {...bind('parentGroupId')}
          // A new host can be created in the linked ssh_config group, but existing ones cannot be moved in or out here.
          hiddenIds={stored ? [linkedGroupId(link)] : []}
          disabled={entry !== undefined}
        />
      </Field>
      <Field label={t('editor.tags')} htmlFor="host-tags" help="host.tags">
        <TagInput
          id="host-tags"
          value={shownTagNames(draft, tags)}
          onChange={(names) => change(changeTags(draft, names, tags))}
          suggestions={tags.map(({ name }) => name).sort(compareNames)}
        />
      </Field>
      <Field label={t('editor.os')} htmlFor="host-os" help="host.os" hint={!draft.osOverride && osHint}>
        <Combobox
          id="host-os"
          icon={<OsIcon size="sm" icon={shown?.icon ?? 'server'} label={shown?.label ?? t('list.osUnknown')} />}
          value={draft.osOverride ?? AUTO}
          onValueChange={(value) => change({ osOverride: canonicalOsId(value) })}
          options={[
            { value: AUTO, label: t('editor.osAuto') },
            ...OS_IDS.map((value) => ({ value, label: OS_CATALOG[value].name })),
          ]}
        />
      </Field>
      <Field label={t('editor.notes')} htmlFor="host-notes" help="host.notes" {...check('notes')}>
        <Textarea id="host-notes" value={draft.notes} onChange={({ target }) => change({ notes: target.value })} />
      </Field>
    </>
  )
}

interface TagInputProps {
  id: string
  value: readonly string[]
  onChange: (names: readonly string[]) => void
  suggestions: readonly string[]
}

/**
 * At this many tags a further name is not added, and its text stays in the field.
 */
const MAX_TAGS = 64
/** The others appear after typing a few letters. */
const SHOWN_SUGGESTIONS = 8

function TagInput({ id, value, onChange, suggestions }: TagInputProps) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  // Ignores case, so "Prod" counts as present when "prod" is chosen.
  const has = (name: string) => value.some((other) => other.toLowerCase() === name.toLowerCase())
  const matches = matcherOf(text)
  const offered = suggestions.filter((name) => !has(name) && matches(name))

  // Blank text or a full list returns early and leaves the field untouched. A duplicate adds
  // nothing but still clears the field: with "prod" chosen, typing "Prod " is trimmed, recognised
  // and removed from the field.
  function add(typed: string): void {
    const name = typed.trim()
    if (name === '' || value.length >= MAX_TAGS) return
    if (!has(name)) onChange([...value, name])
    setText('')
  }

  function onKeyDown(event: KeyboardEvent): void {
    // While an input method is composing, Enter confirms the composed text and must not create a
    // tag from half of it.
    if (isComposing(event.nativeEvent)) return
    // Backspace in an empty field removes the last tag. With text present it just deletes a
    // character.
    if (event.key === 'Backspace' && text === '') onChange(value.slice(0, -1))
    if (event.key !== 'Enter' && event.key !== ',') return
    // Without this, Enter could submit the surrounding form and a comma would end up in the field.
    event.preventDefault()
    add(text)
  }

  // Chips use the tag name as key, so names must be unique; the check in add keeps new ones from
  // repeating. Leaving the field adds the remaining text, so a typed tag is not lost when the
  // person goes straight on to another field.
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
        maxLength={TAG_NAME_MAX}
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
