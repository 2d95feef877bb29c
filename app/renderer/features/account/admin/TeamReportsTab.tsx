/*
 * Loads all reports of a team in one request, shows one of them as a table and exports it as CSV
 * or PDF. The raw report is turned into readable texts once, and the table, the notes and both
 * exports use these same texts, so a file matches the screen. The request waits for the team's
 * signed epoch and is repeated when that changes, while the earlier reports stay visible.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { REPORT_IDS, type ReportId, type TeamReport } from '#core-model/account/team-reports'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { formatBytes } from '../../../format/bytes.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { useVaults } from '../../../state/entities.ts'
import { nameOf } from '../teams/member-name.ts'
import { explained } from '../teams/refusals.ts'
import {
  type ReportNames,
  type ReportTexts,
  builtAt,
  reportCsv,
  reportDocument,
  reportFileStem,
  reportTexts,
  reportTitle,
} from './reports/report-text.ts'
import { ReportTable } from './reports/ReportTable.tsx'
import { useSignedEpoch } from './signed-epoch.ts'

/** Reports about the team, with the source of each fact. */
export function TeamReportsTab({ team }: { team: TeamView }) {
  const { t } = useTranslation('teamPolicy')
  const id = useId()
  const teamId = team.id
  const epoch = useSignedEpoch(teamId)
  const reports = useQuery({
    // Not below "teams", which every sync invalidates: this query takes up to a hundred requests.
    queryKey: ['teamReports', teamId, epoch],
    // Until the epoch is known the query is disabled. Since the epoch is part of the key, a newly
    // signed change leads to a new request, and `keepPreviousData` bridges the wait for it.
    queryFn: () => explained(invoke('teams.reports', { teamId })),
    enabled: epoch !== undefined,
    refetchOnMount: 'always',
    placeholderData: keepPreviousData,
  })
  const { data: vaults } = useVaults()
  // Kept stable between renders, because the texts below are rebuilt whenever this object changes.
  const names = useMemo<ReportNames>(
    () => ({
      user: (userId) => nameOf(team, userId),
      // Covers both a vault that this device does not list and the time before the vaults are
      // loaded; the names are filled in once they arrive.
      vault: (vaultId) => vaults?.find((vault) => vault.id === vaultId)?.name ?? t('gates.unnamedVault'),
    }),
    [team, vaults, t],
  )
  const [chosen, setChosen] = useState<ReportId>()
  // Follows the fixed order of `REPORT_IDS`, whatever order the answer has: with ids a, b, c and
  // an answer of c, a, the picker offers a, c.
  const offered = REPORT_IDS.filter((reportId) => reports.data?.some((report) => report.id === reportId))
  // Until the person picks a report, the first one on offer is shown, without being stored as a
  // choice.
  const reportId = chosen ?? offered[0]
  const report = reports.data?.find((candidate) => candidate.id === reportId)
  // `texts.notes` runs parallel to `report.notes`, as the notices below take the code from one and
  // the text from the other by the same index.
  const texts = useMemo(() => report && reportTexts(report, names), [report, names])

  // A disabled query without data counts as pending, so the skeleton also covers the wait for the
  // epoch.
  if (reports.isPending) return <ListSkeleton rowHeight={36} />
  // Tests for data rather than for an error, so a failed refresh leaves the reports already loaded
  // on screen.
  if (!reports.data) return <LoadFailure error={reports.error} onRetry={reports.refetch} />
  if (!report || !texts) return <EmptyState title={t('reports.noneTitle')} description={t('reports.noneBody')} />
  return (
    <section aria-label={t('reports.title')} className="flex flex-col gap-3">
      <div className="flex flex-wrap items-end gap-2">
        <div className="mr-auto flex flex-col gap-1.5">
          <label htmlFor={id} className="text-sm font-medium">
            {t('reports.pick')}
          </label>
          <Select
            id={id}
            className="w-60"
            value={report.id}
            options={offered.map((value) => ({ value, label: reportTitle(value) }))}
            onValueChange={setChosen}
          />
        </div>
        <ReportExports team={team} report={report} texts={texts} />
      </div>
      <HelpText>{builtAt(report)}</HelpText>
      {report.notes.map(({ code }, at) => (
        <Notice key={at} tone={code === 'splitView' || code === 'overruled' ? 'danger' : 'info'}>
          {texts.notes[at]}
        </Notice>
      ))}
      {texts.rows.length === 0 ? (
        <p className="text-muted">{t('reports.empty')}</p>
      ) : (
        <ReportTable key={report.id} title={reportTitle(report.id)} columns={report.columns} texts={texts} />
      )}
    </section>
  )
}

/** Both formats export what is on screen at the click. */
function ReportExports({ team, report, texts }: { team: TeamView; report: TeamReport; texts: ReportTexts }) {
  const { t } = useTranslation('teamPolicy')
  const asked = { teamId: team.id, report: report.id }

  // Shared by both formats: asks for a path, lets `write` create the file there, then reports the
  // result. The caller supplies `write` because the two formats differ in channel and content.
  async function save(title: string, type: 'csv' | 'pdf', write: (path: string) => Promise<{ bytes: number }>) {
    const path = await pickSavePath({
      title,
      defaultPath: `${reportFileStem(report, team.name)}.${type}`,
      filters: [{ name: type.toUpperCase(), extensions: [type] }],
    })
    // No path means that the person closed the dialog, which ends the export without a file or a
    // message.
    if (path === undefined) return
    try {
      const { bytes } = await explained(write(path))
      const description = t('reports.exportedDetail', { path, size: formatBytes(bytes) })
      toast({ title: t('reports.exported'), description, variant: 'success' })
    } catch (error) {
      // The error is handled here and not passed on, so the submission ends normally and the toast
      // is the one sign of the failure.
      toast({ title: t('reports.exportFailed'), description: messageOf(error), variant: 'error' })
    }
  }
  const csv = useSubmit(true, () => {
    // Built before the file dialog opens. A refresh that arrives while the person picks a path
    // therefore does not change what is exported.
    const text = reportCsv(texts)
    return save(t('reports.exportCsv'), 'csv', (path) =>
      invoke('teams.reports.exportCsv', { ...asked, path, csv: text }),
    )
  })
  const pdf = useSubmit(true, () => {
    // Built ahead of the dialog for the same reason as the CSV text.
    const document = reportDocument(report, texts, team.name)
    return save(t('reports.exportPdf'), 'pdf', (path) =>
      invoke('teams.reports.exportPdf', { ...asked, path, document }),
    )
  })
  return (
    <>
      <Button busy={csv.isBusy} disabled={pdf.isBusy} onClick={() => csv.submit()}>
        {t('reports.exportCsv')}
      </Button>
      <Button busy={pdf.isBusy} disabled={csv.isBusy} onClick={() => pdf.submit()}>
        {t('reports.exportPdf')}
      </Button>
    </>
  )
}
