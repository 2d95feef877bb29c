import { ENTITY_TYPES, type EntityType } from '../base.ts'

/** What a record type is. A new one does not compile until this file has answered each of these questions. */
interface TypeRow {
  /** It decides what a host, a snippet or a forwarding rule does, so people approve what colleagues change in it. */
  isApproved: boolean
  /** People write it by hand, so the edit that loses a conflict is kept as a copy. */
  isCopied: boolean
  /** It stays on the device if the person does not sync credentials. */
  isCredential: boolean
  /** It is created and deleted automatically, in any number, so nobody is asked about deletions. */
  isRoutine: boolean
}

const no = { isApproved: false, isCopied: false, isCredential: false, isRoutine: false } as const

export const RECORD_TYPES = {
  host: { ...no, isApproved: true, isCopied: true },
  group: { ...no, isApproved: true, isCopied: true },
  identity: { ...no, isApproved: true, isCopied: true, isCredential: true },
  key: { ...no, isApproved: true, isCredential: true },
  certificate: { ...no, isCredential: true },
  personal_credential: { ...no, isCredential: true },
  known_host: { ...no, isApproved: true },
  snippet: { ...no, isApproved: true, isCopied: true },
  snippet_package: no,
  port_forward_rule: { ...no, isApproved: true, isCopied: true },
  workspace_template: { ...no, isCopied: true },
  tag: no,
  connection_history: { ...no, isRoutine: true },
  command_history: { ...no, isRoutine: true },
  session_log: { ...no, isRoutine: true },
  ca_issued: { ...no, isRoutine: true },
  synced_settings: no,
} as const satisfies Record<EntityType, TypeRow>

type Types = typeof RECORD_TYPES
export type TypeThat<Question extends keyof TypeRow> = {
  [Type in EntityType]: Types[Type][Question] extends true ? Type : never
}[EntityType]

export function typesThat(question: keyof TypeRow): ReadonlySet<EntityType> {
  const rows: Readonly<Record<EntityType, TypeRow>> = RECORD_TYPES
  return new Set(ENTITY_TYPES.filter((type) => rows[type][question]))
}
