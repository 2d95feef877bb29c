import type { ItemWire } from '#contract/api/sync'

/** The columns of `ItemRow`. */
export const ITEM_COLUMNS =
  'id, vault_id AS vaultId, type, revision, key_version AS keyVersion, data, updated_at AS updatedAt, written_by AS writtenBy'

export type ItemRow = {
  id: string
  vaultId: string
  type: string
  revision: number
  keyVersion: number
  data: string | null
  updatedAt: number
  writtenBy: string | null
}

export const toWire = (item: ItemRow): ItemWire => ({
  ...item,
  revision: String(item.revision),
  deleted: item.data === null,
  writtenBy: item.writtenBy ?? undefined,
})

/**
 * The total length of the items in a response, so that clients need little memory. A single larger item is still sent.
 */
export const ANSWER_MAX_LENGTH = 8 * 1024 * 1024
