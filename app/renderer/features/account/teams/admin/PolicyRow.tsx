/*
 * Draws one policy as an editable row with its mode, value, reason and any problem with the
 * current entry. The row keeps no draft itself: it shows `edited`, or else a draft made from the
 * stored item, and reports each change upwards as a complete draft. `ValueControl` picks the input
 * that fits the kind of value. Lists of origins go to `OriginList`, which keeps only the text that
 * hasn't been added yet. Whether the row can be edited follows from `canManage`, `isOwner` and the
 * policy's `changedBy`.
 */
import { type ReactNode, memo, useId, type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { PolicyMode, type PolicyItemView } from '#core-model/policy/policy-catalogue'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Chip } from '../../../../kit/controls/Chip.tsx'
import { FieldContext } from '../../../../kit/controls/field-context.ts'
import { Input } from '../../../../kit/controls/Input.tsx'
import { NumberField } from '../../../../kit/controls/NumberField.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Switch } from '../../../../kit/controls/Switch.tsx'
import { Textarea } from '../../../../kit/controls/Textarea.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { helpScope, helpScopeOf } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { type PolicyDraft, REASON_MAX, changeOf, problemOf, toDraft, normaliseOrigin } from './policy-draft.ts'
import type { PolicyEntry } from './policy-keys.ts'

interface PolicyRowProps {
  entry: PolicyEntry
  item: PolicyItemView | undefined
  /** The person's unsaved edit. */
  edited: PolicyDraft | undefined
  isOwner: boolean
  canManage: boolean
  isBusy: boolean
  /**
   * `isUnsent` is false when `changeOf` finds nothing to send, for example after an edit has been
   * taken back by hand.
   */
  onEdit: (key: string, draft: PolicyDraft, isUnsent: boolean) => void
  /** Remarks on the signed policy. */
  children?: ReactNode
}

/**
 * `toReversed` returns a copy, so the order in the shared schema isn't touched.
 */
const MODES = PolicyMode.options.toReversed()
/**
 * Undefined means that the policy needs no remark. Owners see none of these, as the limits are for
 * other members.
 */
const NOTES = { owner: 'editor.ownerOnly', raise: 'editor.raiseOnly', 'policies.manage': undefined } as const

/** Memoized, because there are many rows, each with a menu. */
export const PolicyRow = memo(function PolicyRow(props: PolicyRowProps) {
  // `memo` compares the props by identity. It spares a render only if the parent passes the same
  // `entry`, `item`, `edited`, `onEdit` and `children` again; a new inline callback or element
  // would defeat it.
  const { entry, item, edited, isOwner, canManage, isBusy, onEdit, children } = props
  const { t } = useTranslation('teamPolicy')
  const errorId = useId()
  const { key, enforcement, values, changedBy } = entry
  const label = t(`keys.${key}`)
  const note = isOwner ? undefined : NOTES[changedBy]
  const draft = edited ?? toDraft(entry, item)
  const problem = problemOf(entry, item, draft, isOwner)
  // Only 'owner' policies are closed to managers who aren't the owner. 'raise' policies stay
  // editable for them, and `problemOf` is given `isOwner` to judge the value.
  const canEdit = canManage && (isOwner || changedBy !== 'owner')
  const disabled = !canEdit || isBusy
  // An unset policy shows only its mode. Value and reason are hidden but stay in the draft, so
  // they come back when a mode is chosen again.
  const isSet = draft.mode !== 'unset'

  // Merging into the whole draft keeps the other fields: a new mode doesn't lose the value or the
  // reason.
  function change(some: Partial<PolicyDraft>) {
    const next = { ...draft, ...some }
    onEdit(key, next, changeOf(entry, item, next) !== undefined)
  }
  // Called twice, so that a problem marks only the controls it concerns. A 'reason' problem marks
  // the reason field, and any other marks the mode and value. Both point to the same error text
  // through `errorId`.
  const context = (isInvalid: boolean) => ({
    describedBy: isInvalid ? errorId : undefined,
    invalid: isInvalid,
    required: false,
  })
  return (
    <div
      role="group"
      aria-label={label}
      data-view-only={canEdit ? undefined : true}
      {...helpScope}
      className={`${rowClass} py-2.5`}
    >
      <RowText
        label={
          <span className="flex flex-wrap items-center gap-x-2">
            {label}
            <Badge tone="neutral">{t(`editor.class.${enforcement}`)}</Badge>
          </span>
        }
        help={`policy.${key}`}
        description={note && t(note)}
      />
      <FieldContext value={context(problem !== undefined && problem.error !== 'reason')}>
        <div className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1.5">
          {isSet && <ValueControl entry={entry} draft={draft} disabled={disabled} onChange={change} />}
          <span {...helpScopeOf('teamAdmin.mode')}>
            <Select
              className="w-32"
              aria-label={t('editor.mode')}
              disabled={disabled}
              value={draft.mode}
              options={MODES.map((mode) => ({ value: mode, label: t(`editor.modes.${mode}`) }))}
              onValueChange={(mode) => change({ mode })}
            />
          </span>
        </div>
        {isSet && values.kind === 'origins' && (
          <OriginList
            label={label}
            max={values.max}
            disabled={disabled}
            origins={draft.origins}
            onChange={(origins) => change({ origins })}
          />
        )}
      </FieldContext>
      {isSet && !canEdit && draft.reason && (
        <p className="w-full text-sm wrap-anywhere text-muted">{t('lock.reason', { reason: draft.reason })}</p>
      )}
      {isSet && canEdit && (
        <FieldContext value={context(problem?.error === 'reason')}>
          <div {...helpScope} className="relative flex w-full items-center gap-1.5">
            <Textarea
              aria-label={t('editor.reason')}
              className="field-sizing-content min-h-0 resize-none"
              spellCheck
              rows={1}
              maxLength={REASON_MAX}
              placeholder={`${t('editor.reason')}. ${t('editor.reasonHint')}`}
              disabled={isBusy}
              value={draft.reason}
              onChange={({ target }) => change({ reason: target.value })}
            />
            <InfoTip help="teamAdmin.reason" />
          </div>
        </FieldContext>
      )}
      {children}
      {problem && (
        <ErrorText small id={errorId} className="w-full">
          {t(`editor.errors.${problem.error}`, { ...problem.bounds })}
        </ErrorText>
      )}
    </div>
  )
})

interface ValueControlProps {
  entry: PolicyEntry
  draft: PolicyDraft
  disabled: boolean
  onChange: (change: Partial<PolicyDraft>) => void
}

/** The field for a policy's value, beside its mode. Lists of origins use `OriginList`. */
function ValueControl({ entry, draft, disabled, onChange }: ValueControlProps) {
  const { t } = useTranslation('teamPolicy')
  const { key, values, unit } = entry
  // The controls have no visible label of their own, so each gets the policy's name for assistive
  // technology.
  const control = { disabled, 'aria-label': t(`keys.${key}`) }
  // The draft has one slot for each shape of value: `on` for a switch, `text` for choices, numbers
  // and versions. Numbers stay text, so an emptied or half-typed field can be held as it is.
  switch (values.kind) {
    case 'switch':
      return <Switch {...control} checked={draft.on} onCheckedChange={(on) => onChange({ on })} />
    case 'choice':
      return (
        <Select
          {...control}
          className="w-48"
          value={draft.text}
          options={values.values.map((value) => ({
            value,
            label: t(`values.${key}.${value}`, { defaultValue: value }),
          }))}
          onValueChange={(text) => onChange({ text })}
        />
      )
    // A range brings its own bounds. A retention has a fixed lower bound of 0 and is limited above
    // only by the largest integer that a number holds exactly.
    case 'range':
    case 'retention':
      return (
        <span className="flex items-center gap-2">
          <NumberField
            {...control}
            className="w-20"
            min={values.kind === 'retention' ? 0 : values.min}
            max={values.kind === 'retention' ? Number.MAX_SAFE_INTEGER : values.max}
            value={draft.text}
            onValueChange={(text) => onChange({ text })}
          />
          {unit && <span className="text-muted">{t(`units.${unit}`)}</span>}
        </span>
      )
    case 'semver':
      return (
        <Input
          {...control}
          className="w-32"
          autoComplete="off"
          placeholder="0.1.0"
          value={draft.text}
          onChange={({ target }) => onChange({ text: target.value })}
        />
      )
    // `PolicyRow` draws the list itself, below the mode and over the full width.
    case 'origins':
      return null
  }
}

interface OriginListProps {
  label: string
  origins: readonly string[]
  max: number
  disabled: boolean
  onChange: (origins: readonly string[]) => void
}

/** A list of API addresses. Each is reduced to its origin when added. */
function OriginList({ label, origins, max, disabled, onChange }: OriginListProps) {
  const { t } = useTranslation('teamPolicy')
  const errorId = useId()
  // The typed text and its error stay local, because the draft takes only origins that have passed
  // `add`.
  const [text, setText] = useState('')
  const [error, setError] = useState<string>()
  const canAdd = text.trim() !== '' && !disabled

  function add() {
    const origin = normaliseOrigin(text)
    if (!origin) return setError(t('editor.errors.origin'))
    // With a `max` of 5, a list of 4 takes one more and a list of 5 is refused. As with an
    // unusable address, the text then stays in the field to be corrected.
    if (origins.length >= max) return setError(t('editor.errors.tooMany', { max }))
    setError(undefined)
    setText('')
    // An origin already in the list clears the field but reports no change. Keeping the list free
    // of duplicates matters below, where origins are React keys and are removed by value. Sorting
    // makes the result independent of the order of adding.
    if (!origins.includes(origin)) onChange([...origins, origin].toSorted())
  }

  function addByEnter(event: KeyboardEvent) {
    // During composition, as with a Japanese input method, Enter confirms the composed text and
    // must not add it yet.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    // Comes before the `canAdd` check, so that Enter doesn't submit a surrounding form even when
    // there is nothing to add.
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
