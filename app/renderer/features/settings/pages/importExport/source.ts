/*
 * Holds the model of an import source, with the functions that check it and turn it into a
 * request. Entries for the file and the pasted text are kept side by side, and effectiveMode
 * decides which one counts. sourceProblem is to be asked before previewRequest, which does not
 * check for missing entries.
 */
import type { InvokePayload } from '#contract/ipc/invoke'
import { CSV_COLUMNS, ImportKind, type ImportReport } from '#core-model/records/import-records'
import { platform } from '../../../../bridge.ts'

/** Proper names of the formats, which are not translated. */
const LABELS: Record<ImportKind, string> = {
  ssh_config: 'ssh_config',
  known_hosts: 'known_hosts',
  csv: 'CSV',
  putty_reg: 'PuTTY .reg',
  mobaxterm: 'MobaXterm (.mxtsessions / .ini)',
  securecrt: 'SecureCRT (sessions folder / XML)',
  json: 'JSON',
}
/**
 * Keeps the order of ImportKind. LABELS must have an entry for each kind to compile.
 */
export const IMPORT_KINDS = ImportKind.options.map((value) => ({ value, label: LABELS[value] }))

/** An import reads no vault: that is chosen for the whole file. */
export const CSV_FIELDS = [...CSV_COLUMNS.filter((column) => column !== 'vault'), 'jump', 'notes']

export interface Source {
  kind: ImportKind
  mode: 'file' | 'paste' | 'registry'
  path: string
  content: string
  /** The column heading for each CSV field. */
  headings: Record<string, string>
}

/**
 * Has no kind or mode, so merging it clears the entries and keeps both.
 */
export const NOTHING_ENTERED = { path: '', content: '', headings: {} }

export const offersRegistry = ({ kind }: Source): boolean => kind === 'putty_reg' && platform() === 'win32'

export const effectiveMode = (source: Source): Source['mode'] =>
  source.mode === 'registry' && !offersRegistry(source) ? 'file' : source.mode

export function sourceProblem(source: Source): 'importExport.fileRequired' | 'importExport.pasteRequired' | undefined {
  const mode = effectiveMode(source)
  if (mode === 'file' && !source.path) return 'importExport.fileRequired'
  // Text of nothing but white space counts as missing. The registry needs no entry.
  return mode === 'paste' && !source.content.trim() ? 'importExport.pasteRequired' : undefined
}

export function previewRequest(source: Source, allowFiles: string[]): InvokePayload<'import.preview'> {
  const { kind, headings } = source
  // Entered by field but sent by heading: " Host " for label becomes Host: "label". If two fields
  // have the same heading, the later one wins.
  const columns = Object.entries(headings).flatMap(([field, heading]) =>
    heading.trim() ? [[heading.trim(), field] as const] : [],
  )
  // An empty mapping or file list is left out altogether, since spreading false adds nothing.
  return {
    kind,
    ...placeOf(source),
    ...(kind === 'csv' && columns.length > 0 && { mapping: Object.fromEntries(columns) }),
    ...(allowFiles.length > 0 && { allowFiles }),
  }
}

function placeOf(source: Source): Pick<InvokePayload<'import.preview'>, 'path' | 'content' | 'registry'> {
  switch (effectiveMode(source)) {
    case 'file':
      return { path: source.path }
    case 'paste':
      return { content: source.content }
    case 'registry':
      return { registry: true }
  }
}

export const createdCount = ({ created }: ImportReport): number =>
  Object.values(created).reduce((sum, count) => sum + count, 0)
