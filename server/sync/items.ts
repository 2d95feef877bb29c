import type { ItemWire } from '#contract/api/sync'

/** The columns of `ItemRow`. */
export const ITEM_COLUMNS =
  'id, vault_id AS vaultId, type, revision, key_version AS keyVersion, data, deletion, updated_at AS updatedAt, written_by AS writtenBy'

export type ItemRow = {
  id: string
  vaultId: string
  type: string
  revision: number
  keyVersion: number
  /** Null for a deleted one. */
  data: string | null
  deletion: string | null
  updatedAt: number
  writtenBy: string | null
}

export const toWire = ({ deletion, ...item }: ItemRow): ItemWire => ({
  ...item,
  revision: String(item.revision),
  deleted: item.data === null,
  data: item.data ?? deletion,
  writtenBy: item.writtenBy ?? undefined,
})

/**
 * The total length of the items in a response, so that clients need little memory. A single larger item is still sent.
 */
export const ANSWER_MAX_LENGTH = 8 * 1024 * 1024

export const lengthOf = ({ data, deletion }: ItemRow): number => (data ?? deletion ?? '').length
