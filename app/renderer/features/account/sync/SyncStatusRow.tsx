/*
 * Renders one row with the state of a sync and a button that starts one, for both the account's
 * sync and the folder's. The displayed status comes from the state passed in, while the outcome of
 * a sync started here comes from its own report. The caller's hasProblems judges that report,
 * which sets the wording and the tone of the toast. The report is then handed on through onReport.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { SyncReport, SyncState } from '#core-model/account/sync-records'
import { invoke } from '../../../bridge.ts'
import { syncReason } from '../../../format/sync-reason.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { isPartlySynced } from '../../../state/sync.ts'

interface SyncStatusRowProps {
  title?: string
  state: SyncState | undefined
  /** Replaces the text for the state. */
  problem?: string
  /** Whether the result of a sync calls for a warning. */
  hasProblems: (report: SyncReport) => boolean
  /** Called when a sync that was started here has ended. */
  onReport?: (report: SyncReport) => void
  /** More buttons. */
  children?: ReactNode
}

/**
 * Has to cover every status a SyncState can have, as it is indexed with it directly. The row uses
 * "off" while there is no state.
 */
const TONES = { idle: 'on', syncing: 'busy', offline: 'off', error: 'error' } as const

/** The state of sync, with a button to start one. */
export function SyncStatusRow({ title, state, problem, hasProblems, onReport, children }: SyncStatusRowProps) {
  const { t } = useTranslation('account')
  // The outcome of the last sync started from this row. It remains below the status until another
  // one completes.
  const [result, setResult] = useState<string>()
  const { submit, isBusy } = useSubmit(true, () =>
    attempt(async () => {
      // If this rejects, nothing after it runs: no result text is set and onReport is not called.
      const report = await invoke('sync.now')
      const text = reportText(report, hasProblems(report))
      // Only the first reason fits the toast. It is undefined when the problems are conflicts or
      // quarantined records without an error.
      const [reason] = report.errors.map(syncReason)
      toast(
        hasProblems(report)
          ? { title: text, description: reason, variant: 'warning' }
          : { title: text, variant: 'success' },
      )
      setResult(text)
      onReport?.(report)
    }),
  )
  // The button is disabled during a sync started elsewhere too, while busy covers only this row's
  // own request. The separate line for pending changes skips idle, because statusText already uses
  // the pending count as the label there.
  return (
    <div className={rowClass}>
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        {title && <span>{title}</span>}
        <StateDot
          tone={state ? TONES[state.status] : 'off'}
          label={problem ?? statusText(state)}
          className="*:whitespace-normal"
        />
        {state && state.pending > 0 && state.status !== 'idle' && (
          <span className="text-sm text-muted">{t('sync.pending', { count: state.pending })}</span>
        )}
        {result && <span className="text-sm text-muted">{result}</span>}
      </div>
      <Button size="sm" busy={isBusy} disabled={state?.status === 'syncing'} onClick={() => submit()}>
        {t('sync.now')}
      </Button>
      {children}
    </div>
  )
}

/**
 * The order sets the priority. Pending changes, incomplete sync and "never synced" are reached
 * only when idle: with 3 pending the count is shown, even if the sync is also incomplete.
 */
function statusText(state: SyncState | undefined): string {
  if (!state) return '…'
  if (state.status === 'syncing') return i18n.t('account:sync.syncing')
  if (state.status === 'offline') return i18n.t('account:sync.offline')
  if (state.status === 'error') return i18n.t('account:sync.error', { error: syncReason(state.error ?? '') })
  if (state.pending > 0) return i18n.t('account:sync.pending', { count: state.pending })
  if (isPartlySynced(state)) return i18n.t('common:sidebarFooter.incomplete')
  return i18n.t(state.lastSyncAt ? 'account:sync.idle' : 'account:sync.never')
}

/**
 * The caller decides what counts as a problem. With 2 conflicts and no errors, the account's card
 * gets the text with problems, but the folder's card, which looks at errors alone, gets an
 * ordinary one.
 */
function reportText({ pulled, pushed, conflicts, quarantined, errors }: SyncReport, hadProblems: boolean): string {
  if (hadProblems)
    return i18n.t('account:sync.doneWithProblems', { pulled, pushed, conflicts, quarantined, errors: errors.length })
  // Nothing moved in either direction, so the text says that all is up to date instead of
  // reporting two zeros.
  return pulled + pushed === 0 ? i18n.t('account:sync.upToDate') : i18n.t('account:sync.done', { pulled, pushed })
}
