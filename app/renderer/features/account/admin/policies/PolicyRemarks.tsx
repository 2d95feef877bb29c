/*
 * Shows up to two remarks under a policy: a pending change with its end time, and the person who
 * relaxed the policy. The two are independent, so both can appear at once. Each goes through
 * `Remark`, which adds a link button only if the parent supplied the matching callback. Nothing is
 * changed here; the callbacks do the work.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { PolicyItemView } from '#core-model/policy/policy-catalogue'
import { DAY_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { pendingUntil } from './policy-draft.ts'

export interface PolicyRemarksProps {
  item: PolicyItemView
  /**
   * Compared with the pending time in the same unit. The component has no timer, so the pending
   * remark goes away only when the parent renders it with a later value.
   */
  now: number
  isBusy: boolean
  nameOf: (userId: string) => string
  /** Undefined if the person may not do this. */
  onCancelPending?: () => void
  onRevert?: () => void
}

/** Who relaxed a policy, and since or until when. */
export function PolicyRemarks({ item, now, isBusy, nameOf, onCancelPending, onRevert }: PolicyRemarksProps) {
  const { t } = useTranslation('teamPolicy')
  // The remark below needs a defined time that is strictly later than `now`. With a pending time
  // of 2000 it shows at 1999 and is gone at 2000.
  const pending = pendingUntil(item)
  const { relaxedBy } = item
  return (
    <>
      {pending !== undefined && now < pending && (
        <Remark className="text-warning" action={t('editor.cancelPending')} isBusy={isBusy} onAction={onCancelPending}>
          {t('editor.pending', { when: formatDate(pending, DAY_AND_TIME) })}
        </Remark>
      )}
      {relaxedBy && (
        <Remark className="text-muted" action={t('editor.revert')} isBusy={isBusy} onAction={onRevert}>
          {t('editor.relaxedBy', { name: nameOf(relaxedBy.userId), when: formatDate(relaxedBy.at, DAY_AND_TIME) })}
        </Remark>
      )}
    </>
  )
}

interface RemarkProps {
  className: string
  children: ReactNode
  action: string
  isBusy: boolean
  /**
   * Without it the text stays and the button is left out, so a person who may not act can still
   * read the remark.
   */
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
