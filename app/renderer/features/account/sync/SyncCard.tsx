/*
 * Shows the account's sync on this device: its status, some figures, and warnings about whatever
 * needs attention. Two sources feed it. The shared sync state drives the status row and most
 * notices, and its lastSyncAt is part of the query key, so a finished sync fetches the summary
 * again. The report of a sync started from the row comes back through onReport and is kept locally
 * for the problems notice.
 */
import { keepPreviousData, skipToken, useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { SyncReport } from '#core-model/account/sync-records'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate, MISSING } from '../../../format/dates.ts'
import { syncReason } from '../../../format/sync-reason.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../kit/forms/InfoRow.tsx'
import { useSyncState } from '../../../state/sync.ts'
import { ClosedVaults } from '../../../vaults/ClosedVaults.tsx'
import { useSessionEnd } from '../signed-in/UnlockDialog.tsx'
import { SyncStatusRow } from './SyncStatusRow.tsx'

/** The state of the account's sync on this device. */
export function SyncCard({ onOpenTeams }: { onOpenTeams: () => void }) {
  const { t } = useTranslation('account')
  const state = useSyncState()
  // While the session's end is being handled, the general error hint at the bottom is left out.
  const isPasswordAsked = useSessionEnd() !== undefined
  // Fetched again after each sync: the first one on a new device brings everything.
  const { data, error } = useQuery({
    queryKey: ['sync', 'summary', state?.lastSyncAt],
    queryFn: state ? () => invoke('sync.summary') : skipToken,
    staleTime: 0,
    placeholderData: keepPreviousData,
  })
  // Stays undefined until a sync started with this card's button has ended, so syncs that run by
  // themselves never fill the problems notice. The next report replaces it, and a clean one
  // removes the notice.
  const [report, setReport] = useState<SyncReport>()
  // Stands in for figures that have not been loaded: the mark for a missing value after a failure,
  // an ellipsis while waiting. Since the query keeps previous data, older figures stay visible
  // during a refetch.
  const unread = error ? MISSING : '…'
  // Also suppresses the general error hint below, which would add nothing to a list of concrete
  // reasons.
  const problems = report && hasProblems(report) && <ProblemsNotice report={report} />

  return (
    <>
      <Group title={t('sync.title')}>
        <SyncStatusRow state={state} hasProblems={hasProblems} onReport={setReport} />
        <InfoRow
          label={t('sync.lastSynced')}
          value={state?.lastSyncAt ? formatDate(state.lastSyncAt, DATE_AND_TIME) : t('sync.lastSyncedNever')}
        />
        <InfoRow label={t('sync.server')} value={data?.serverUrl ?? unread} />
        <InfoRow label={t('sync.thisDevice')} value={data ? (data.deviceName ?? t('sync.unknown')) : unread} />
        <InfoRow label={t('sync.devices')} value={data ? deviceCountText(data.deviceCount) : unread} />
        <InfoRow label={t('sync.syncedItems')} value={data?.items ?? unread} />
      </Group>
      {problems}
      {/* A team that waits to be accepted is told below. */}
      <ClosedVaults without="TEAM_NOT_ACCEPTED" />
      {state?.refused?.map(({ code, names, count }) => (
        <Notice key={code} tone="warning" title={t('sync.refused', { names: listed(names, count) })}>
          {syncReason(code)} {t('sync.refusedHint')}
        </Notice>
      ))}
      {Boolean(state?.teamsAttention) && (
        <Notice
          tone="warning"
          title={t('trust.attention', { count: state?.teamsAttention })}
          action={
            <Button size="sm" onClick={onOpenTeams}>
              {t('teams.title')}
            </Button>
          }
        >
          {t('trust.attentionHint')}
        </Notice>
      )}
      {Boolean(state?.rolledBack) && (
        <Notice tone="danger" title={t('trust.rolledBack', { count: state?.rolledBack })}>
          {t('trust.rolledBackHint')}
        </Notice>
      )}
      {state?.status === 'error' && !problems && !isPasswordAsked && (
        <Notice tone="warning">{t('sync.errorHint')}</Notice>
      )}
    </>
  )
}

/**
 * Different error codes can lead to the same reason, so the texts are made unique through a Set.
 * This also keeps the list's keys distinct.
 */
function ProblemsNotice({ report: { errors, conflicts, quarantined } }: { report: SyncReport }) {
  const { t } = useTranslation('account')
  return (
    <Notice tone="warning" title={t('sync.problemsTitle')}>
      <ul className="list-disc pl-5">
        {[...new Set(errors.map(syncReason))].map((reason) => (
          <li key={reason}>{reason}</li>
        ))}
        {conflicts > 0 && <li>{t('sync.problemConflicts', { count: conflicts })}</li>}
        {quarantined > 0 && <li>{t('sync.problemQuarantined', { count: quarantined })}</li>}
      </ul>
    </Notice>
  )
}

/**
 * Decides both the warning style in SyncStatusRow and whether the notice appears, so the toast and
 * this card agree.
 */
const hasProblems = ({ errors, conflicts, quarantined }: SyncReport): boolean =>
  errors.length + conflicts + quarantined > 0

function listed(names: readonly string[], count: number): string {
  // The names may be only some of those affected, while count covers them all. Two names with a
  // count of 5 leave a rest of 3, which becomes a last entry for "more". With a rest of 0 the
  // names are listed as they are.
  const rest = count - names.length
  const parts = rest > 0 ? [...names, i18n.t('account:sync.more', { count: rest })] : names
  return new Intl.ListFormat(i18n.language).format(parts)
}

function deviceCountText(count: number | null): string {
  // Null means the summary arrived without a number, unlike the placeholder used while there is no
  // summary at all.
  if (count === null) return i18n.t('account:sync.unknown')
  return count === 1 ? i18n.t('account:sync.devicesOnlyThis') : i18n.t('account:sync.devicesCount', { count })
}
