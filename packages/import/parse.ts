/*
 * Chooses the parser for an import kind and makes sure that a file which yields nothing is not
 * passed over in silence. Content with a NUL character gets a warning before any parser runs; a
 * result without hosts, known hosts or warnings gets one afterwards.
 */
import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import type { ImportDraft, ImportKind } from '#core-model/records/import-records'
import type { ImportInput, ReadFile } from '#services/context'
import { emptyDraft, fileOf } from './draft.ts'
import { parseCsv } from './formats/csv.ts'
import { parseJsonImport } from './formats/json.ts'
import { parseKnownHosts } from './formats/known-hosts.ts'
import { parseMobaXterm } from './formats/mobaxterm.ts'
import { parsePuttyReg } from './formats/putty.ts'
import { parseSecureCrt } from './formats/securecrt.ts'
import { parseSshConfig } from './ssh-config/import.ts'

const IMPORTERS: Record<ImportKind, (input: ImportInput, readFile: ReadFile) => Promise<ImportDraft>> = {
  ssh_config: parseSshConfig,
  known_hosts: parseKnownHosts,
  csv: parseCsv,
  putty_reg: parsePuttyReg,
  mobaxterm: parseMobaXterm,
  securecrt: parseSecureCrt,
  json: parseJsonImport,
}

/** May take minutes, without a pause: the application calls it through `coreImport`. */
export async function parseImport(kind: ImportKind, input: ImportInput, readFile: ReadFile): Promise<ImportDraft> {
  // Checks own keys only, so that an inherited name such as `toString` does not count as a kind.
  if (!Object.hasOwn(IMPORTERS, kind)) throw internalError('VALIDATION', `Unknown import kind: ${kind}`)
  // Replaces the warnings of the draft, which is harmless after parsing because it is used only
  // when there are none.
  const warnOnly = (draft: ImportDraft, problem: 'IMPORT_binary' | 'IMPORT_empty') => ({
    ...draft,
    warnings: [{ ...fileOf(input), ...errorWithText(problem).toJSON() }],
  })
  if (input.content.includes('\0')) return warnOnly(emptyDraft(kind), 'IMPORT_binary')

  const draft = await IMPORTERS[kind](input, readFile)
  // Most formats skip unknown lines, which are all lines if the file has another format.
  const isSilent = [draft.hosts, draft.knownHosts, draft.warnings].every(({ length }) => length === 0)
  // A blank file gets no warning, as there was nothing to recognize.
  return isSilent && input.content.trim() ? warnOnly(draft, 'IMPORT_empty') : draft
}
