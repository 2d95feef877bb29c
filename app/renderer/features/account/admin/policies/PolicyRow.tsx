import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { PolicyMode, type PolicyItemView } from '#core-model/policy/policy-catalogue'
import { formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { FieldContext } from '../../../../kit/controls/field-context.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Textarea } from '../../../../kit/controls/Textarea.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { helpScope, helpScopeOf } from '../../../../kit/help/help-scope.ts'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { DAY_AND_TIME } from '../../teams/dates.ts'
import { OriginList } from './OriginList.tsx'
import { type DraftProblem, type PolicyDraft, REASON_MAX, pendingUntil } from './policy-draft.ts'
import type { PolicyEntry } from './policy-keys.ts'
import { ValueControl } from './ValueControl.tsx'

export interface PolicyRowProps {
  entry: PolicyEntry
  item: PolicyItemView | undefined
  draft: PolicyDraft
  problem: DraftProblem | undefined
  /** Why this person may change it only in part, or not at all. */
  note?: string
  canEdit: boolean
  isBusy: boolean
  now: number
  nameOf: (userId: string) => string
  onChange: (change: Partial<PolicyDraft>) => void
  /** Nothing for somebody who may not do so. */
  onCancelPending?: () => void
  onRevert?: () => void
}

const MODES = PolicyMode.options.toReversed()

export function PolicyRow(props: PolicyRowProps) {
  const { entry, item, draft, problem, note, canEdit, isBusy, now, onChange } = props
  const { t } = useTranslation('teamPolicy')
  const errorId = useId()
  const { key, enforcement, values } = entry
  const label = t(`keys.${key}`)
  const disabled = !canEdit || isBusy
  const isSet = draft.mode !== 'unset'
  const pending = pendingUntil(item)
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
        description={note}
      />
      <FieldContext value={context(problem !== undefined && problem.error !== 'reason')}>
        <div className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1.5">
          {isSet && <ValueControl {...{ entry, draft, disabled, onChange }} />}
          <span {...helpScopeOf('teamAdmin.mode')}>
            <Select
              className="w-32"
              aria-label={t('editor.mode')}
              disabled={disabled}
              value={draft.mode}
              options={MODES.map((mode) => ({ value: mode, label: t(`editor.modes.${mode}`) }))}
              onValueChange={(mode) => onChange({ mode })}
            />
          </span>
        </div>
        {isSet && values.kind === 'origins' && (
          <OriginList
            label={label}
            max={values.max}
            disabled={disabled}
            origins={draft.origins}
            onChange={(origins) => onChange({ origins })}
          />
        )}
      </FieldContext>
      {isSet && !canEdit && draft.reason && (
        <p className="w-full text-sm wrap-anywhere text-muted">{t('lock.reason', { reason: draft.reason })}</p>
      )}
      {isSet && canEdit && (
        <FieldContext value={context(problem?.error === 'reason')}>
          <span {...helpScopeOf('teamAdmin.reason')} className="w-full">
            <Textarea
              aria-label={t('editor.reason')}
              className="field-sizing-content min-h-0 resize-none"
              spellCheck
              rows={1}
              maxLength={REASON_MAX}
              placeholder={`${t('editor.reason')}. ${t('editor.reasonHint')}`}
              disabled={isBusy}
              value={draft.reason}
              onChange={({ target }) => onChange({ reason: target.value })}
            />
          </span>
        </FieldContext>
      )}
      {pending !== undefined && now < pending && (
        <Remark
          className="text-warning"
          action={t('editor.cancelPending')}
          isBusy={isBusy}
          onAction={props.onCancelPending}
        >
          {t('editor.pending', { when: formatDate(pending, DAY_AND_TIME) })}
        </Remark>
      )}
      {item?.relaxedBy && (
        <Remark className="text-muted" action={t('editor.revert')} isBusy={isBusy} onAction={props.onRevert}>
          {t('editor.relaxedBy', {
            name: props.nameOf(item.relaxedBy.userId),
            when: formatDate(item.relaxedBy.at, DAY_AND_TIME),
          })}
        </Remark>
      )}
      {problem && (
        <ErrorText small id={errorId} className="w-full">
          {t(`editor.errors.${problem.error}`, { ...problem.bounds })}
        </ErrorText>
      )}
    </div>
  )
}

interface RemarkProps {
  className: string
  children: ReactNode
  action: string
  isBusy: boolean
  onAction?: () => void
}

function Remark({ className, children, action, isBusy, onAction }: RemarkProps) {
  return (
    <div className="flex w-full flex-wrap items-center gap-x-3 text-sm">
      <span className={className}>{children}</span>
      {onAction && (
        <Button variant="link" size="inline" className="-my-1.5" disabled={isBusy} onClick={onAction}>
          {action}
        </Button>
      )}
    </div>
  )
}
