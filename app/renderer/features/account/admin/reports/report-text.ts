/*
 * Turns a team report into display text and shapes that text for CSV and for printing.
 * `reportTexts` comes first: it resolves names, translates labels and formats each cell by its
 * column's kind. `reportCsv` and `reportDocument` then work on its result, so exports contain the
 * same cell texts as the screen. The language and locale are read at the time of the call, so
 * texts have to be built again after a language change.
 */
import type { ReportCell, ReportColumn, ReportNote, TeamReport } from '#core-model/account/team-reports'
import { csvCell } from '#core-model/text/csv'
import type { ReportDocument } from '#contract/ipc/views/report-document'
import { DATE_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { i18n, uiLocale } from '../../../../i18n/i18n.ts'
import { fileNameOf } from '../../teams/file-name.ts'

/** Display names by id. */
export interface ReportNames {
  user: (userId: string) => string
  vault: (vaultId: string) => string
}

/** A table as text, for the screen and every export. */
export interface ReportTexts {
  /**
   * In column order, as are the `cells` of each row; nothing else links a cell to its column.
   */
  header: { label: string; source: string }[]
  rows: { cells: string[]; highlight: boolean }[]
  notes: string[]
}

/**
 * Cells are picked by walking the columns, so every row has one text per column. A missing cell
 * becomes null and then an empty text, while 0 and false pass through `??` and are formatted. A
 * column without a translation falls back to its key.
 */
export function reportTexts(report: TeamReport, names: ReportNames): ReportTexts {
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

/**
 * Ends every line with CRLF, the last one included. A report without rows gives just the header
 * line. Each cell has to go through `csvCell` before the commas are added, or a comma inside a
 * cell could not be told from a separator.
 */
export function reportCsv({ header, rows }: ReportTexts): string {
  const lines = [exportedHeader(header), ...rows.map(({ cells }) => cells)]
  return lines.map((cells) => `${cells.map(csvCell).join()}\r\n`).join('')
}

/** The document that the main process prints. */
export function reportDocument(report: TeamReport, texts: ReportTexts, teamName: string): ReportDocument {
  const { header, rows, notes } = texts
  return {
    title: i18n.t('teamPolicy:reports.pdfTitle', { team: teamName, report: reportTitle(report.id) }),
    subtitle: builtAt(report),
    notes,
    header: exportedHeader(header),
    rows,
  }
}

export const reportTitle = (id: TeamReport['id']): string => i18n.t(`teamPolicy:reports.titles.${id}`)

export const builtAt = ({ generatedAt }: TeamReport): string =>
  i18n.t('teamPolicy:reports.generated', { when: formatDate(generatedAt, DATE_AND_TIME) })

/** "Platform-access-2026-03-09", with the date in UTC. */
export function reportFileStem(report: TeamReport, teamName: string): string {
  // `toISOString` is in UTC, so the name is the same in every time zone: 2026-03-09T23:30:00.000Z
  // gives 2026-03-09 even where it is already the 10th.
  const day = new Date(report.generatedAt).toISOString().slice(0, 10)
  return `${fileNameOf(teamName)}-${report.id}-${day}`
}

/**
 * Exports have no badges, so the source moves into the heading: label "Member" with source
 * "server" becomes "Member (server)".
 */
const exportedHeader = (header: ReportTexts['header']): string[] =>
  header.map(({ label, source }) => `${label} (${source})`)

/**
 * The order of the checks matters. Null goes first so that it is never looked up as a name, and
 * ids and statuses are handled before the general string case would print them raw. After the
 * boolean and string checks only numbers are left, which the time, percent and plain number cases
 * rely on.
 */
function cellText({ kind }: ReportColumn, value: ReportCell, names: ReportNames): string {
  if (value === null) return ''
  if (kind === 'user' || kind === 'vault') return names[kind](String(value))
  if (kind === 'status') return i18n.t(`teamPolicy:reports.status.${value}`, { defaultValue: String(value) })
  if (typeof value === 'boolean') return i18n.t(value ? 'teamPolicy:reports.yes' : 'teamPolicy:reports.no')
  // A number in a 'text' column is printed without grouping: 1234 stays "1234", where the last
  // case gives "1,234" in an English locale.
  if (typeof value === 'string' || kind === 'text') return String(value)
  if (kind === 'time') return formatDate(value, DATE_AND_TIME)
  // The value is already a percentage and is not multiplied: 12.345 gives "12.3 %" in an English
  // locale, and 0.5 gives "0.5 %".
  if (kind === 'percent') return `${value.toLocaleString(uiLocale(), { maximumFractionDigits: 1 })} %`
  return value.toLocaleString(uiLocale())
}

/**
 * Passes the raw arguments first and the readable ones after them, so the formatted `at` replaces
 * the number. Ids are added as names under `user` and `owner`, and only if they are present.
 * `devices` is passed as `count`, which i18next uses to choose the plural form.
 */
function noteText({ code, args }: ReportNote, names: ReportNames): string {
  const { userId, ownerId, at, devices, cause } = args
  // One code has two wordings, chosen by cause. The fallback text remains the plain code in either
  // case.
  const name = code === 'sizeWarning' && cause === 'deletedVaults' ? 'sizeWarningDeleted' : code
  return i18n.t(`teamPolicy:reports.notes.${name}`, {
    ...args,
    ...(typeof userId === 'string' && { user: names.user(userId) }),
    ...(typeof ownerId === 'string' && { owner: names.user(ownerId) }),
    ...(typeof at === 'number' && { at: formatDate(at, DATE_AND_TIME) }),
    ...(typeof devices === 'number' && { count: devices }),
    defaultValue: code,
  })
}
