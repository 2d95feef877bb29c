/*
 * Renders one policy as a row with its mode, value, reason, remarks and first problem. The row
 * keeps no draft of its own: it shows the parent's unsaved edit, or else a draft made from the
 * signed item. Controls send partial changes to `change`, which merges them into the draft and
 * reports the result through `onEdit`. The parent then passes the new draft back as `edited`, and
 * the problem is worked out again from it.
 */
import { type ReactNode, memo, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { PolicyMode, type PolicyItemView } from '#core-model/policy/policy-catalogue'
import { FieldContext } from '../../../../kit/controls/field-context.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Textarea } from '../../../../kit/controls/Textarea.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { helpScope, helpScopeOf } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { OriginList } from './OriginList.tsx'
import { type PolicyDraft, REASON_MAX, changeOf, problemOf, toDraft } from './policy-draft.ts'
import type { PolicyEntry } from './policy-keys.ts'
import { ValueControl } from './ValueControl.tsx'

export interface PolicyRowProps {
  entry: PolicyEntry
  item: PolicyItemView | undefined
  /** The person's unsaved edit. */
  edited: PolicyDraft | undefined
  isOwner: boolean
  canManage: boolean
  isBusy: boolean
  /**
   * Keep this function's identity stable between renders, because a new one defeats the memo on
   * each row. `isUnsent` is false when the draft no longer differs from the signed policy, for
   * example after the person has undone an edit by hand.
   */
  onEdit: (key: string, draft: PolicyDraft, isUnsent: boolean) => void
  /** Remarks on the signed policy. */
  children?: ReactNode
}

/**
 * Reversed for display only. `toReversed` returns a copy, so the shared `PolicyMode.options` keeps
 * its order.
 */
const MODES = PolicyMode.options.toReversed()
/**
 * Keyed by the entry's `changedBy`, so a new kind needs a key here even if, like
 * 'policies.manage', it has no note. Owners see no note, because these limits do not apply to
 * them.
 */
const NOTES = { owner: 'editor.ownerOnly', raise: 'editor.raiseOnly', 'policies.manage': undefined } as const

/** Memoized, because there are many rows, each with a menu. */
export const PolicyRow = memo(function PolicyRow(props: PolicyRowProps) {
  const { entry, item, edited, isOwner, canManage, isBusy, onEdit, children } = props
  const { t } = useTranslation('teamPolicy')
  const errorId = useId()
  const { key, enforcement, values, changedBy } = entry
  const label = t(`keys.${key}`)
  const note = isOwner ? undefined : NOTES[changedBy]
  // An edit replaces the signed values as a whole. `change` therefore has to report a full draft
  // and not just the field that was touched.
  const draft = edited ?? toDraft(entry, item)
  const problem = problemOf(entry, item, draft, isOwner)
  // Being the owner is not enough without `canManage`. Someone else with `canManage` can edit
  // every policy except those with `changedBy` 'owner'; for 'raise' the row stays editable, and
  // `problemOf` is told whether the person is the owner.
  const canEdit = canManage && (isOwner || changedBy !== 'owner')
  // Covers the mode and value controls. The reason field checks only `isBusy`, because it is
  // rendered only if `canEdit` is true.
  const disabled = !canEdit || isBusy
  // An unset policy shows neither a value nor a reason, but the draft keeps both, so switching the
  // mode to unset and back brings them back.
  const isSet = draft.mode !== 'unset'

  // Merges into the draft on screen, so `{ mode }` leaves value, origins and reason as they were.
  // `changeOf` gets the merged draft, since a single field does not tell whether the policy as a
  // whole would change.
  function change(some: Partial<PolicyDraft>) {
    const next = { ...draft, ...some }
    onEdit(key, next, changeOf(entry, item, next) !== undefined)
  }
  // Used for two groups of fields that share one error text. A 'reason' problem marks only the
  // reason field and any other problem only the mode and value, so `errorId` describes the group
  // that is at fault.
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
