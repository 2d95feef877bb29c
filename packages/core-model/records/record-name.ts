import type { EntityType } from '../base.ts'
import { cutText } from '../text/cut-text.ts'

const NAME_MAX = 256
export const TAG_NAME_MAX = 64

/** The fields by which people know records. Each type has at most one of them, or those of a certificate. */
interface NameFields {
  type: EntityType
  label?: string
  name?: string
  hostPattern?: string
  keyIdField?: string
  certType?: string
}

/** What people call the record, or undefined for one without a name, such as a command in the history. */
export function recordName(record: NameFields & ({ label: string } | { name: string } | { certType: string })): string
export function recordName(record: NameFields | undefined): string | undefined
export function recordName(record: NameFields | undefined): string | undefined {
  return record && (record.label ?? record.name ?? record.hostPattern ?? (record.keyIdField || record.certType))
}

/** The same record under a name that tells a copy from it. One without a name stays as it is. */
export function withNameSuffix<Named extends NameFields>(record: Named, suffix: string): Named {
  const named = (name: string, max: number) => `${cutText(name, max - suffix.length)}${suffix}`
  if (record.label !== undefined) return { ...record, label: named(record.label, NAME_MAX) }
  if (record.name === undefined) return record
  return { ...record, name: named(record.name, record.type === 'tag' ? TAG_NAME_MAX : NAME_MAX) }
}
