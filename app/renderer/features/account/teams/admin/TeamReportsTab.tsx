/*
 * Loads the reports of a team, shows the chosen one as a table and exports it as CSV or PDF. The
 * raw cells are turned into text in one place, and the table and both exports draw on that result,
 * so they agree in wording. The table renders its rows in portions as the reader scrolls, while an
 * export contains all of them. For an export, the person picks a path, and then the path and the
 * finished content go over the bridge to be written.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { useId, useMemo, useState, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { ReportDocument } from '#contract/ipc/views/report-document'
import {
  REPORT_IDS,
  type ReportId,
  type TeamReport,
  type ReportCell,
  type ReportColumn,
  type ReportNote,
} from '#core-model/account/team-reports'
import { messageOf } from '#core-model/errors'
import { csvCell } from '#core-model/text/csv'
import { invoke } from '../../../../bridge.ts'
import { formatBytes } from '../../../../format/bytes.ts'
import { DATE_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { i18n, uiLocale } from '../../../../i18n/i18n.ts'
import { cn } from '../../../../kit/cn.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { EmptyState } from '../../../../kit/display/EmptyState.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { pickSavePath } from '../../../../kit/file-dialogs.ts'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { WarningIcon } from '../../../../kit/icons.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { useVaults } from '../../../../state/entities.ts'
import { useSignedEpoch } from '../team-queries.ts'
import { nameOf, fileNameOf } from '../team.ts'

/** Reports about the team, with the source of each fact. */
export function TeamReportsTab({ team }: { team: TeamView }) {
  const { t } = useTranslation('teamPolicy')
  const id = useId()
  const teamId = team.id
  const epoch = useSignedEpoch(teamId)
  const reports = useQuery({
    // Not below "teams", which every sync invalidates: this query takes up to a hundred requests.
    queryKey: ['teamReports', teamId, epoch],
    // The epoch is not sent, but as part of the key it makes a newly signed state load the reports
    // again. Until it is known the query does not run and stays pending, which shows the skeleton.
    // The previous reports remain on screen while those for a new epoch load.
    queryFn: () => invoke('teams.reports', { teamId }),
    enabled: epoch !== undefined,
    refetchOnMount: 'always',
    placeholderData: keepPreviousData,
  })
  const { data: vaults } = useVaults()
  // Memoized because the texts below depend on this object: a new one at each render would format
  // the whole report again. It also carries a language change to them, since t is then a new
  // function, while the formatting functions use the global i18n.
  const names = useMemo<ReportNames>(
    () => ({
      user: (userId) => nameOf(team, userId),
      // The fallback is used for an unknown vault and also while the vaults are still loading.
      vault: (vaultId) => vaults?.find((vault) => vault.id === vaultId)?.name ?? t('gates.unnamedVault'),
    }),
    [team, vaults, t],
  )
  const [chosen, setChosen] = useState<ReportId>()
  // Filtering the fixed list, and not the answer, gives the picker the same order however the
  // reports arrive.
  const offered = REPORT_IDS.filter((reportId) => reports.data?.some((report) => report.id === reportId))
  // Until the person picks a report, the first one on offer is shown.
  const reportId = chosen ?? offered[0]
  const report = reports.data?.find((candidate) => candidate.id === reportId)
  const texts = useMemo(() => report && reportTexts(report, names), [report, names])

  // These returns must stay below the hooks, because React needs the same hooks to run in the same
  // order at every render.
  if (reports.isPending) return <ListSkeleton rowHeight={36} />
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
        <Notice key={at} tone={['splitView', 'withheld', 'overruled'].includes(code) ? 'danger' : 'info'}>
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

  // The part that both exports share. A failed write is caught here and shown as a toast.
  async function save(title: string, type: 'csv' | 'pdf', write: (path: string) => Promise<{ bytes: number }>) {
    const path = await pickSavePath({
      title,
      defaultPath: `${reportFileStem(report, team.name)}.${type}`,
      filters: [{ name: type.toUpperCase(), extensions: [type] }],
    })
    // No path means that none was picked, so the export ends without a message.
    if (path === undefined) return
    try {
      const { bytes } = await write(path)
      const description = t('reports.exportedDetail', { path, size: formatBytes(bytes) })
      toast({ title: t('reports.exported'), description, variant: 'success' })
    } catch (error) {
      toast({ title: t('reports.exportFailed'), description: messageOf(error), variant: 'error' })
    }
  }
  // The texts belong to the render in which the button was clicked. Reports that arrive while the
  // file dialog is open therefore do not change the file, and the same holds for the PDF.
  const csv = useSubmit(true, () => {
    const text = reportCsv(texts)
    return save(t('reports.exportCsv'), 'csv', (path) =>
      invoke('teams.reports.exportCsv', { ...asked, path, csv: text }),
    )
  })
  const pdf = useSubmit(true, () => {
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

/**
 * Looked up by the source of a column without a fallback, so a new source needs an entry here.
 */
const SOURCE_TONE = { signed: 'primary', server: 'neutral', device: 'warning' } as const

/** Table rows cannot be virtualized, so this many are rendered, and more when the end comes into view. */
const ROWS_AT_ONCE = 200

interface ReportTableProps {
  title: string
  /**
   * In the same order as the header and the cells of each row, which are mapped from these
   * columns. The non-null assertions on the index below rely on that.
   */
  columns: TeamReport['columns']
  texts: ReportTexts
}

function ReportTable({ title, columns, texts }: ReportTableProps) {
  const { t } = useTranslation('teamPolicy')
  // Begins anew for another report, because the tab passes the report's id as the table's key.
  const [shown, setShown] = useState(ROWS_AT_ONCE)
  // With 450 rows, 200 are shown first, then 400, then the limit is 600: the slice ends at row 450
  // and no further portion is requested.
  const hasMore = shown < texts.rows.length
  return (
    <div
      tabIndex={0}
      role="group"
      aria-label={title}
      className="relative overflow-x-auto rounded-lg border bg-surface select-text"
    >
      <table className="w-max min-w-full text-left text-sm [&_tr>*]:px-3 [&_tr>*]:py-1.5">
        <caption className="sr-only">{title}</caption>
        <thead>
          <tr className="border-b align-bottom">
            {texts.header.map(({ label, source }, at) => (
              <th key={columns[at]!.key} scope="col" className="font-semibold whitespace-nowrap">
                <span className="flex flex-col items-start gap-0.5">
                  {label}
                  <Badge tone={SOURCE_TONE[columns[at]!.source]}>{source}</Badge>
                </span>
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="divide-y align-baseline">
          {texts.rows.slice(0, shown).map(({ cells, highlight }, row) => (
            <tr key={row} className={cn(highlight && 'bg-warning-surface')}>
              {cells.map((cell, at) => (
                <td key={columns[at]!.key} className="max-w-xs wrap-anywhere">
                  {highlight && at === 0 && (
                    <>
                      <WarningIcon className="mr-1.5 inline size-3.5 align-text-bottom text-warning" />
                      <span className="sr-only">{t('reports.highlighted')} </span>
                    </>
                  )}
                  {cell}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {hasMore && <EndOfRows key={shown} onSeen={() => setShown(shown + ROWS_AT_ONCE)} />}
    </div>
  )
}

/**
 * A thin line after the table that asks for more rows when it comes into view. The table uses the
 * number of rows as its key, so each portion mounts a new line with a new observer. That observer
 * reports the position once at its start, so loading continues if the end is still in view; a
 * lasting one would stay silent, as nothing had changed for it.
 */
function EndOfRows({ onSeen }: { onSeen: () => void }) {
  const end = useRef<HTMLDivElement>(null)
  // Keeps the callback of the first render. That is enough because each instance serves one
  // portion; without the changing key, the callback would set the same number again and again.
  const seen = useRef(onSeen)
  useEffect(() => {
    // One call can deliver several entries in order of time, so the last one tells the current
    // position.
    const observer = new IntersectionObserver((entries) => entries.at(-1)!.isIntersecting && seen.current(), {
      rootMargin: '1000px',
    })
    observer.observe(end.current!)
    return () => observer.disconnect()
  }, [])
  return <div ref={end} className="h-px" />
}

/** Display names by id. */
interface ReportNames {
  /**
   * The member names equal the column kinds "user" and "vault", by which cellText looks them up.
   */
  user: (userId: string) => string
  vault: (vaultId: string) => string
}

/** A table as text, for the screen and every export. */
interface ReportTexts {
  header: { label: string; source: string }[]
  rows: { cells: string[]; highlight: boolean }[]
  /**
   * In the same order as the notes of the report, since the tab finds the text for a note by its
   * index.
   */
  notes: string[]
}

function reportTexts(report: TeamReport, names: ReportNames): ReportTexts {
  // The cells arrive by column key and leave as a list in column order. A missing cell becomes
  // null and then empty text, so every row has as many cells as the header.
  return {
    header: report.columns.map(({ key, source }) => ({
      label: i18n.t(`teamPolicy:reports.${report.id}.${key}`, { defaultValue: key }),
      source: i18n.t(`teamPolicy:reports.source.${source}`),
    })),
    rows: report.rows.map(({ cells, highlight }) => ({
      cells: report.columns.map((column) => cellText(column, cells[column.key] ?? null, names)),
      highlight,
    })),
    notes: report.notes.map((note) => noteText(note, names)),
  }
}

function reportCsv({ header, rows }: ReportTexts): string {
  // The header goes through the same escaping as the rows. Every line ends with CRLF, the last one
  // too, and join without an argument separates by commas. A report without rows gives the header
  // line alone. Notes and highlights are not part of the CSV.
  const lines = [exportedHeader(header), ...rows.map(({ cells }) => cells)]
  return lines.map((cells) => `${cells.map(csvCell).join()}\r\n`).join('')
}

/** The document that the main process prints. */
function reportDocument(report: TeamReport, texts: ReportTexts, teamName: string): ReportDocument {
  // Everything here is finished text in the language of the interface, so printing needs no names
  // or translations. Unlike the CSV, the document also gets the notes and the highlight of each
  // row.
  const { header, rows, notes } = texts
  return {
    title: i18n.t('teamPolicy:reports.pdfTitle', { team: teamName, report: reportTitle(report.id) }),
    subtitle: builtAt(report),
    notes,
    header: exportedHeader(header),
    rows,
  }
}

const reportTitle = (id: TeamReport['id']): string => i18n.t(`teamPolicy:reports.titles.${id}`)

const builtAt = ({ generatedAt }: TeamReport): string =>
  i18n.t('teamPolicy:reports.generated', { when: formatDate(generatedAt, DATE_AND_TIME) })

/** "Platform-access-2026-03-09", with the date in UTC. */
function reportFileStem(report: TeamReport, teamName: string): string {
  // The ISO form begins with the date, which takes ten characters. As it is in UTC, 23:30 on 9
  // March in a zone five hours behind gives 2026-03-10.
  const day = new Date(report.generatedAt).toISOString().slice(0, 10)
  return `${fileNameOf(teamName)}-${report.id}-${day}`
}

/**
 * The exports have no badges, so the source is written into the header: "Role" with the source
 * "Server" becomes "Role (Server)".
 */
const exportedHeader = (header: ReportTexts['header']): string[] =>
  header.map(({ label, source }) => `${label} (${source})`)

/**
 * The order of the tests matters. Ids and status codes must be handled before the general test for
 * strings, which would show them raw. After that test only numbers are left, and the kind decides
 * their format. A number in a text column is not localised: 1234 stays "1234", while the last line
 * gives "1,234" in English.
 */
function cellText({ kind }: ReportColumn, value: ReportCell, names: ReportNames): string {
  if (value === null) return ''
  if (kind === 'user' || kind === 'vault') return names[kind](String(value))
  if (kind === 'status') return i18n.t(`teamPolicy:reports.status.${value}`, { defaultValue: String(value) })
  if (typeof value === 'boolean') return i18n.t(value ? 'teamPolicy:reports.yes' : 'teamPolicy:reports.no')
  if (typeof value === 'string' || kind === 'text') return String(value)
  if (kind === 'time') return formatDate(value, DATE_AND_TIME)
  // The value is already a percentage and is not multiplied: 12.34 gives "12.3 %" in English.
  if (kind === 'percent') return `${value.toLocaleString(uiLocale(), { maximumFractionDigits: 1 })} %`
  return value.toLocaleString(uiLocale())
}

function noteText({ code, args }: ReportNote, names: ReportNames): string {
  const { userId, ownerId, at, devices, cause } = args
  // One code has two wordings, and the cause decides between them.
  const name = code === 'sizeWarning' && cause === 'deletedVaults' ? 'sizeWarningDeleted' : code
  // The raw arguments come first, so that a formatted date replaces the number in "at"; names are
  // added beside their ids. Spreading false adds nothing, which leaves out arguments that are
  // missing or of another type. Three devices become a count of 3, from which i18next picks the
  // plural form. A code without a translation is shown as it is.
  return i18n.t(`teamPolicy:reports.notes.${name}`, {
    ...args,
    ...(typeof userId === 'string' && { user: names.user(userId) }),
    ...(typeof ownerId === 'string' && { owner: names.user(ownerId) }),
    ...(typeof at === 'number' && { at: formatDate(at, DATE_AND_TIME) }),
    ...(typeof devices === 'number' && { count: devices }),
    defaultValue: code,
  })
}
