/*
 * Reads a CSV file of hosts into an import draft, and writes hosts back out as CSV. Text is split
 * into rows, the first row fixes the column positions, and later rows become hosts in one shared
 * draft. Jump hosts are resolved after the last row, because a row may name a host further down.
 * Writing uses the separators, escapes and missing-hop mark that reading expects, so the two
 * directions must change together.
 */
import { errorWithText } from '#core-model/error-text'
import type { Group, Host } from '#core-model/hosts/hosts'
import { bracketAddress, normalizeHostAddress } from '#core-model/hosts/host-address'
import { ProxySpec } from '#core-model/hosts/proxy'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import { isTelnetHost } from '#core-model/hosts/route'
import { CSV_COLUMNS, type ImportDraft } from '#core-model/records/import-records'
import { csvCell, csvCellValue } from '#core-model/text/csv'
import { cutText } from '#core-model/text/cut-text'
import type { ExportSource, ImportInput } from '#services/context'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import { parseListedAddress, parseUserHostPort } from '../addresses.ts'
import { DraftBuilder, type DraftHost, fileOf, loginConfig, type Place } from '../draft.ts'
import { jumpHop, MISSING_HOP } from '../ssh-config/lines.ts'
import { partsOf } from '../text.ts'
import { HostsByTarget } from './targets.ts'

/** Only in an export that needs them. Without the last two, a host behind another one would lead to another machine. */
const EXTRA_COLUMNS = ['notes', 'jump', 'proxy'] as const
type Column = (typeof CSV_COLUMNS | typeof EXTRA_COLUMNS)[number]

/** What other programs and people call the columns, in lower case. The first one in the list that a file has is taken. */
const SYNONYMS: Readonly<Record<Column, readonly string[]>> = {
  address: ['ip address', 'ip', 'hostname', 'host name', 'fqdn', 'server', 'host', 'adresse', 'dirección', 'endereço'],
  label: ['name', 'title', 'alias', 'session', 'session name', 'host', 'hostname', 'nom', 'nombre', 'nome'],
  protocol: ['protokoll', 'protocole', 'protocolo'],
  port: ['ssh port', 'ssh-port', 'puerto', 'porta'],
  username: ['user', 'user name', 'login', 'benutzer', 'benutzername', 'utilisateur', 'usuario', 'usuário'],
  password: ['pass', 'passwort', 'kennwort', 'mot de passe', 'contraseña', 'senha'],
  group: ['folder', 'gruppe', 'ordner', 'groupe', 'dossier', 'grupo', 'carpeta', 'pasta'],
  tags: ['tag'],
  vault: [],
  notes: [
    'note',
    'comment',
    'comments',
    'description',
    'notizen',
    'kommentar',
    'bemerkungen',
    'beschreibung',
    'commentaire',
    'notas',
    'comentario',
    'descripción',
    'comentário',
    'descrição',
  ],
  jump: ['jump host', 'jump hosts', 'proxyjump', 'bastion'],
  proxy: [],
}
const COLUMNS = Object.keys(SYNONYMS) as Column[]

/**
 * Ends the upward walk in `groupPath` even if the parent links form a loop.
 */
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
  const hosts = new HostsByTarget(draft)
  const jumps: [DraftHost, string][] = []
  for await (const { cells, line, isCutOff } of rowsOf(input.content)) {
    const place = { ...fileOf(input), line }
    // Tested before the header, so text that ends inside a quote in its first row gives one
    // skipped entry and no hosts.
    if (isCutOff) draft.skip(errorWithText('IMPORT_csvCutOff'), place)
    else if (!columns) {
      columns = columnsOf(cells, input.mapping)
      // `columnsOf` lets the address column serve as the label, so a file with addresses alone
      // passes. Without an address column no row could become a host, and reading stops.
      if (!columns.has('label') || !columns.has('address')) {
        draft.warn(errorWithText('IMPORT_csvColumns'), fileOf(input))
        break
      }
      const others = [...columns.keys()].filter((name) => name && !COLUMNS.some((column) => column === name))
      if (others.length > 0)
        draft.warn(errorWithText('IMPORT_columns', { names: cutText(others.join(', '), 500) }), fileOf(input))
    } else if (cells.length > 1 || cells[0]) {
      const cell = (column: Column) => cells[columns?.get(column) ?? -1]?.trim() ?? ''
      const host = addRow(draft, cell, place)
      if (!host) continue
      hosts.set({ host: host.address, port: host.config.sshPort, user: host.config.username ?? undefined }, host)
      // A proxy that was written but did not survive parsing or validation must not just
      // disappear, or the host would connect directly. Such a host stays out of `jumps`, because
      // the second pass would overwrite its lost hop.
      if (cell('proxy') && !host.config.proxy) draft.loseWay(host, cell('proxy'), place)
      else jumps.push([host, cell('jump')])
    }
  }
  for (const [host, way] of jumps) {
    const hops = partsOf(way, /[;,]/)
      .flatMap((part) => (hosts.hasName(part) ? part : splitAddresses(part)))
      .map((name) => (name === MISSING_HOP ? undefined : hosts.findOrAdd(parseUserHostPort(name), { from: host })))
    // One unresolved hop, or the host as its own hop, makes the whole chain unusable. Leaving out
    // just that hop would send the connection another way.
    if (hops.includes(undefined) || hops.includes(host)) draft.loseWay(host, way, fileOf(input))
    else host.chainDraftIds = hops.flatMap((hop) => hop?.draftId ?? [])
  }
  return draft.finish()
}

/** Addresses may be separated by spaces, which a name may contain. */
function splitAddresses(text: string): string[] {
  const parts = partsOf(text, /\s/)
  // Each piece must contain a dot, colon or at sign: "a.lan b.lan" gives two addresses, while "old
  // bastion" stays one name.
  return parts.every((part) => /[.:@]/.test(part)) ? parts : [text]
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
      tags: listOf(
        host.tagIds.flatMap((id) => tagNames.get(id) ?? []),
        ';',
      ),
      vault: null,
      notes: host.notes,
      ...wayCells(host, source),
    }
    return cells
  })
  const needed = EXTRA_COLUMNS.filter((column) => rows.some((cells) => cells[column]))
  const columns = [...CSV_COLUMNS, ...needed]
  const lines = await mapInSlices(rows, (cells) => columns.map((column) => csvCell(cells[column])).join())
  return [columns.join(), ...lines, ''].join('\r\n')
}

/**
 * A hop that is absent or that `jumpHop` cannot write becomes `MISSING_HOP`, and so does a command
 * without jumps. When read back, this makes the host lose its way instead of connecting directly.
 */
function wayCells(host: Host, source: ExportSource): Record<'jump' | 'proxy', string> {
  const { hops, proxy, command } = source.routeTo(host)
  const jumps = hops.map((hop) => {
    const target = hop && { user: source.resolve(hop.id).effectiveUsername.value ?? undefined, host: hop.address }
    return (target && jumpHop({ ...target, port: source.routeTo(hop).port })) ?? MISSING_HOP
  })
  return { jump: jumps.length === 0 && command ? MISSING_HOP : jumps.join(';'), proxy: proxy ? proxyUrl(proxy) : '' }
}

function proxyUrl({ type, host, port, username = '', password = '' }: ProxySpec): string {
  // Encoding keeps a colon or at sign in the login from being taken for a delimiter: user "a:b" is
  // written as "a%3Ab". If both parts are empty, just the colon remains and the login is left out.
  const login = [username, password].map(encodeURIComponent).join(':')
  return `${type}://${login === ':' ? '' : `${login}@`}${bracketAddress(host)}:${port}`
}

function proxyOf(text: string): ProxySpec | undefined {
  const [, type, username, password, host = '', port] =
    /^(socks5|socks4|http):\/\/(?:([^:@]*):([^:@]*)@)?(.+):(\d+)$/.exec(text) ?? []
  const login = { ...(username && { username }), ...(password && { password }) }
  try {
    // `decodeURIComponent` throws on a malformed escape such as "%zz", which the catch turns into
    // undefined.
    const decoded = Object.entries(login).map(([name, value]) => [name, decodeURIComponent(value)])
    return ProxySpec.safeParse({
      type,
      host: normalizeHostAddress(host),
      port: Number(port),
      ...Object.fromEntries(decoded),
    }).data
  } catch {
    // Not a URL.
    return undefined
  }
}

function addRow(draft: DraftBuilder, cell: (column: Column) => string, place: Place): DraftHost | void {
  const [label, { host: address, user, port }] = [cell('label'), parseListedAddress(cell('address'))]
  if (!label || !address) return draft.skip(errorWithText('IMPORT_csvRow'), place)
  // `loginConfig` gets no port here, because it would store one as `sshPort` even for a telnet
  // row. `connectionConfig` picks the field by protocol.
  const config = {
    ...draft.connectionConfig(label, cell('protocol'), cell('port') || port?.toString(), place),
    ...loginConfig({ user: cell('username') || user, password: cell('password') }),
    ...(cell('proxy') && { proxy: proxyOf(cell('proxy')) }),
  }
  const parentDraftId = draft.groupAt(namesIn(cell('group'), '/'))
  const tagNames = namesIn(cell('tags'), ';')
  return draft.addHost({ parentDraftId, label, address, notes: cell('notes'), config, tagNames })
}

async function* rowsOf(text: string): AsyncGenerator<Row> {
  const separator = separatorOf(text)
  let row: Row = { cells: [], line: 1, isCutOff: false }
  let cell = ''
  let line = 1
  let isQuoted = false
  let closedAt = -1
  // A token is a run of plain text, a CRLF pair or a single special character. Keeping the pair
  // together stops it from ending two rows or counting as two lines.
  for (const { 0: token, index } of text.matchAll(/[^",;\t\r\n]+|\r\n|./gs)) {
    // Also counts line ends inside quotes, so that a row after a multi-line cell still gets its
    // true line.
    if (/^[\r\n]/.test(token)) line++
    // `closedAt` is the index just after a closing quote. In "a""b" the quote at 2 closes and sets
    // it to 3; the quote at 3 then adds one quote to the cell and opens it again.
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
  // Yields a last row that has no line end. Text that does end with one leaves nothing here, so no
  // empty row follows.
  if (cell || isQuoted || row.cells.length > 0)
    yield { ...row, cells: [...row.cells, csvCellValue(cell)], isCutOff: isQuoted }
}

/**
 * Where a comma is the decimal sign, spreadsheets put semicolons between the cells. Copied cells, and a spreadsheet's
 * Unicode text, have tabs.
 */
function separatorOf(text: string): string {
  // Quoted headers are removed first, since they may contain another separator: "Name,
  // full";Address is read with semicolons.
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
  const columns = new Map([...byOwnName, ...byMapping])
  // Address chooses before label, and each used synonym is removed so that no second column claims
  // it. With the headers "Host" and "Hostname", address takes "hostname" and label then takes
  // "host".
  for (const column of COLUMNS) {
    const synonym = columns.has(column) ? undefined : SYNONYMS[column].find((name) => columns.has(name))
    if (synonym === undefined) continue
    columns.set(column, columns.get(synonym)!)
    columns.delete(synonym)
  }
  const address = columns.get('address')
  return address === undefined || columns.has('label') ? columns : columns.set('label', address)
}

function protocolOf(resolved: ResolvedHostConfig): string {
  if (resolved.moshEnabled.value) return 'mosh'
  return isTelnetHost(resolved) ? 'telnet' : 'ssh'
}

function groupPath({ parentGroupId }: Host, groups: ReadonlyMap<string | null, Group>): string {
  const names = []
  // Climbs from the innermost group and puts each name in front, so the outermost comes first. A
  // parent id that is not in the map ends the path.
  let group = groups.get(parentGroupId)
  while (group && names.length < MAX_GROUP_LEVELS) {
    names.unshift(group.name)
    group = groups.get(group.parentGroupId)
  }
  return listOf(names, '/')
}

/** A separator within a name follows a backslash. */
const listOf = (names: readonly string[], separator: string): string =>
  names.map((name) => name.replaceAll(separator, `\\${separator}`)).join(separator)

/**
 * Reverses `listOf`: a separator after a backslash does not split, and then loses the backslash.
 * "lab/a\/b" gives "lab" and "a/b".
 */
const namesIn = (list: string, separator: string): string[] =>
  partsOf(list, new RegExp(`(?<!\\\\)${separator}`)).map((name) => name.replaceAll(`\\${separator}`, separator))
