import { sha256 } from '@noble/hashes/sha2.js'
import { toHex, utf8 } from '../bytes.ts'
import { canonicalJson } from '../canonical-json.ts'
import type { Entity } from './entities.ts'
import { mapSecrets, SETTING_SECRETS } from './entity-secrets.ts'
import { BASE_FIELDS, type FieldRow, RECORD_FIELDS } from './record-fields.ts'

const BY_SYNC = new Set(
  Object.entries(BASE_FIELDS)
    .filter(([, { merged }]) => merged === 'by sync')
    .map(([field]) => field),
)

/** A hash that identifies this version of a record. Ignores stored passwords. */
export function entityStamp(entity: Entity): string {
  const content = contentOf(entity)
  if ('config' in entity) content.config = mapSecrets(entity.config, SETTING_SECRETS, () => undefined)
  return textHash(canonicalJson(content))
}

/** What its author has written, without what syncing adds. */
export function contentOf(record: object): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([field]) => !BY_SYNC.has(field)))
}

/** What a person has written in a record, without what devices add by themselves. */
export function writingOf(record: Entity): object {
  return writtenIn(record, { ...BASE_FIELDS, ...RECORD_FIELDS[record.type] })
}

function writtenIn(holder: object, rows: Readonly<Record<string, FieldRow>>): object {
  const written = Object.entries(holder).flatMap(([name, value]) => {
    const row = Object.hasOwn(rows, name) ? rows[name] : undefined
    if (row?.merged === 'by sync' || row?.merged === 'by devices') return []
    return [[name, row?.members && value ? writtenIn(value, row.members) : value]]
  })
  return Object.fromEntries(written)
}

export function textHash(text: string): string {
  return toHex(sha256(utf8(text)))
}

/** An id that every device derives from the same text. */
export function idFromText(text: string): string {
  const hash = textHash(text)
  const parts = [
    hash.slice(0, 8),
    hash.slice(8, 12),
    `8${hash.slice(13, 16)}`,
    `8${hash.slice(17, 20)}`,
    hash.slice(20, 32),
  ]
  return parts.join('-')
}
