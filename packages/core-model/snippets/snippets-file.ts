/*
 * Turns snippets and package names into a versioned JSON text and back. Writing enforces the
 * limits on count and size that reading applies, so an export does not fail on them later. Reading
 * checks length, syntax, format and version before the whole schema, which lets it report a newer
 * version separately. The field rules are taken from the stored snippet types, so a change there
 * also changes which files are accepted.
 */
import { z } from 'zod'
import { errorWithText } from '../error-text.ts'
import { utf8 } from '../bytes.ts'
import { Snippet, SnippetKind, SnippetPackage } from './snippets.ts'

const SNIPPETS_FORMAT = 'velmarch-snippets'
const SNIPPETS_FORMAT_VERSION = 1
export const SNIPPETS_FILE_MAX_BYTES = 8_388_608
const SNIPPETS_FILE_MAX_ITEMS = 5000

const PackageName = SnippetPackage.shape.name

/**
 * Packages are referred to by name, because the ids and target hosts of a stored snippet are not
 * part of the file.
 */
export const ExchangeSnippet = z.object({
  name: Snippet.shape.name,
  description: Snippet.shape.description.default(''),
  script: Snippet.shape.script,
  /** If omitted, it is a command. */
  kind: SnippetKind.optional(),
  package: PackageName.nullish(),
})
export type ExchangeSnippet = z.infer<typeof ExchangeSnippet>

export const SnippetsFile = z.object({
  format: z.literal(SNIPPETS_FORMAT),
  version: z.literal(SNIPPETS_FORMAT_VERSION),
  packages: z
    .array(z.object({ name: PackageName }))
    .max(SNIPPETS_FILE_MAX_ITEMS)
    .default([]),
  snippets: z.array(ExchangeSnippet).max(SNIPPETS_FILE_MAX_ITEMS),
})
export type SnippetsFile = z.infer<typeof SnippetsFile>

/** The content of a file with these packages and snippets. Throws if it could not be read back. */
export function writeSnippetsFile(packages: readonly { name: string }[], snippets: readonly ExchangeSnippet[]): string {
  const { compare } = new Intl.Collator()
  const names = [...new Set(packages.map(({ name }) => name))].toSorted(compare)
  // Duplicate names are already gone here, so only distinct packages count towards the limit.
  if (Math.max(names.length, snippets.length) > SNIPPETS_FILE_MAX_ITEMS) throw errorWithText('VALIDATION_snippetsSize')
  const file: SnippetsFile = {
    format: SNIPPETS_FORMAT,
    version: SNIPPETS_FORMAT_VERSION,
    packages: names.map((name) => ({ name })),
    snippets: snippets.toSorted((a, b) => compare(a.name, b.name)),
  }
  const text = `${JSON.stringify(file, null, 2)}\n`
  if (utf8(text).length > SNIPPETS_FILE_MAX_BYTES) throw errorWithText('VALIDATION_snippetsSize')
  return text
}

export function readSnippetsFile(text: string): SnippetsFile {
  // A string never has more UTF-16 units than UTF-8 bytes, so a text that passed the byte check in
  // `writeSnippetsFile` also passes this one.
  if (text.length > SNIPPETS_FILE_MAX_BYTES) throw errorWithText('VALIDATION_snippetsSize')
  const file = parseJson(text)
  if (typeof file !== 'object' || file === null || !('format' in file) || file.format !== SNIPPETS_FORMAT)
    throw errorWithText('VALIDATION_snippetsFile')
  // Must precede the schema, which would refuse version 2 with the general message. A version that
  // is not numeric becomes NaN, compares as false, and is left to the schema.
  if ('version' in file && Number(file.version) > SNIPPETS_FORMAT_VERSION)
    throw errorWithText('VALIDATION_snippetsNewer')
  // The parsed copy is returned instead of `file`, since only the copy has the defaults and lacks
  // unknown fields.
  const { data, error } = SnippetsFile.safeParse(file)
  if (data) return data
  throw errorWithText('VALIDATION_snippetsFile', { issues: error.issues.slice(0, 5) })
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw errorWithText('VALIDATION_snippetsFile')
  }
}
