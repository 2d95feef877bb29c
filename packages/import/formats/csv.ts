import { errorWithText } from '#core-model/error-text'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { ImportDraft } from '#core-model/records/import-records'
import { csvCell, csvCellValue } from '#core-model/text/csv'
import { cutText } from '#core-model/text/cut-text'
import type { ExportSource, ImportInput } from '#services/context'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { DraftBuilder, fileOf, loginConfig, type Place } from '../draft.ts'
import { partsOf } from '../text.ts'

const CSV_TEMPLATE_COLUMNS = [
  'label',
  'address',
  'protocol',
  'port',
  'username',
  'password',
  'group',
  'tags',
  'vault',
] as const
type Column = (typeof CSV_TEMPLATE_COLUMNS)[number]
const COLUMN_NAMES = new Set<string>(CSV_TEMPLATE_COLUMNS)

const MAX_GROUP_LEVELS = 100

interface Row {
  cells: string[]
  /** The line where the row begins. */
  line: number
  /** Whether the text ends inside a quoted cell. */
  isCutOff: boolean
}

export async function parseCsv(input: ImportInput): Promise<ImportDraft> {
  const draft = new DraftBuilder('csv', input)
  let columns: Map<string, number> | undefined
  for await (const { cells, line, isCutOff } of rowsOf(input.content)) {
    const place = { ...fileOf(input), line }
    if (isCutOff) draft.skip('The file ends inside a quoted cell; this row is not imported', place)
    else if (!columns) {
      columns = columnsOf(cells, input.mapping)
      if (!columns.has('label') || !columns.has('address')) {
        draft.warn("CSV header has no mapping for the required 'label'/'address' columns", fileOf(input))
        break
      }
      const others = [...columns.keys()].filter((name) => name && !COLUMN_NAMES.has(name))
      if (others.length > 0)
        draft.warn(errorWithText('IMPORT_columns', { names: cutText(others.join(', '), 500) }), fileOf(input))
    } else if (cells.length > 1 || cells[0])
      addRow(draft, (column) => cells[columns?.get(column) ?? -1]?.trim() ?? '', place)
  }
  return draft.finish()
}

/** Includes saved passwords in plain text, as other programs need them. */
export async function toCsv(source: ExportSource): Promise<string> {
  const groups = new Map(source.groups.map((group) => [group.id, group]))
  const tagNames = new Map(source.tags.map(({ id, name }) => [id, name]))
  const rows = await mapInSlices(source.hosts, (host) => {
    const resolved = source.resolve(host.id)
    const protocol = protocolOf(resolved)
    const cells: Record<Column, string | null> = {
      label: host.label,
      address: host.address,
      protocol,
      port: String(protocol === 'telnet' ? (resolved.telnetPort.value ?? 23) : (resolved.sshPort.value ?? 22)),
      username: resolved.effectiveUsername.value,
      password: resolved.effectivePassword.value,
      group: groupPath(host, groups),
      tags: host.tagIds.flatMap((id) => tagNames.get(id) ?? []).join(';'),
      vault: null,
    }
    return CSV_TEMPLATE_COLUMNS.map((column) => csvCell(cells[column])).join()
  })
  return [CSV_TEMPLATE_COLUMNS.join(), ...rows, ''].join('\r\n')
}

function addRow(draft: DraftBuilder, cell: (column: Column) => string, place: Place): void {
  const [label, address] = [cell('label'), cell('address')]
  if (!label || !address)
    return draft.skip(`Row missing required label/address (label="${label}", address="${address}")`, place)
  const config = {
    ...draft.connectionConfig(label, cell('protocol'), cell('port'), place),
    ...loginConfig({ user: cell('username'), password: cell('password') }),
  }
  const parentDraftId = draft.groupAt(cell('group'), '/')
  draft.addHost({ parentDraftId, label, address, config, tagNames: partsOf(cell('tags'), ';') })
}

async function* rowsOf(text: string): AsyncGenerator<Row> {
  const separator = separatorOf(text)
  let row: Row = { cells: [], line: 1, isCutOff: false }
  let cell = ''
  let line = 1
  let isQuoted = false
  let closedAt = -1
  for (const { 0: token, index } of text.matchAll(/[^",;\t\r\n]+|\r\n|./gs)) {
    if (/^[\r\n]/.test(token)) line++
    if (token === '"') {
      // Two consecutive quotes stand for one in the text.
      if (!isQuoted && closedAt === index) cell += token
      if (isQuoted) closedAt = index + 1
      isQuoted = !isQuoted
    } else if (isQuoted || !`${separator}\r\n`.includes(token)) cell += token
    else {
      row.cells.push(csvCellValue(cell))
      cell = ''
      if (token === separator) continue
      yield row
      await yieldIfOverdue()
      row = { cells: [], line, isCutOff: false }
    }
  }
  if (cell || isQuoted || row.cells.length > 0)
    yield { ...row, cells: [...row.cells, csvCellValue(cell)], isCutOff: isQuoted }
}

/**
 * Where a comma is the decimal sign, spreadsheets put semicolons between the cells. Copied cells, and a spreadsheet's
 * Unicode text, have tabs.
 */
function separatorOf(text: string): string {
  const header = /^[^\r\n]*/.exec(text)![0].replace(/"[^"]*"/g, '')
  return [',', ';', '\t'].find((separator) => header.includes(separator)) ?? ','
}

/**
 * The position of each column. A mapped header has priority over one with the field's own name; otherwise the last one
 * wins.
 */
function columnsOf(header: string[], mapping: Record<string, string> = {}): Map<string, number> {
  const plain = (text: string) => text.trim().toLowerCase()
  const mapped = new Map(Object.entries(mapping).map(([from, to]) => [plain(from), plain(to)]))
  const byOwnName = new Map<string, number>()
  const byMapping = new Map<string, number>()
  header.map(plain).forEach((name, index) => {
    const column = mapped.get(name)
    if (column === undefined) byOwnName.set(name, index)
    else byMapping.set(column, index)
  })
  return new Map([...byOwnName, ...byMapping])
}

function protocolOf({ moshEnabled, telnetPort, sshPort }: ResolvedHostConfig): string {
  if (moshEnabled.value) return 'mosh'
  return telnetPort.source.kind !== 'default' && sshPort.source.kind === 'default' ? 'telnet' : 'ssh'
}

function groupPath({ parentGroupId }: Host, groups: ReadonlyMap<string | null, Group>): string {
  const names = []
  let group = groups.get(parentGroupId)
  while (group && names.length < MAX_GROUP_LEVELS) {
    names.unshift(group.name)
    group = groups.get(group.parentGroupId)
  }
  return names.join('/')
}
