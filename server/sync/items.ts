import type { ItemWire } from '#contract/api/sync'

/** The columns of `ItemRow`. */
export const ITEM_COLUMNS =
  'id, vault_id AS vaultId, type, revision, key_version AS keyVersion, data, updated_at AS updatedAt'

export type ItemRow = {
  id: string
  vaultId: string
  type: string
  revision: number
  keyVersion: number
  data: string | null
  updatedAt: number
}

export const toWire = (item: ItemRow): ItemWire => ({
  ...item,
  revision: String(item.revision),
  deleted: item.data === null,
})

/** What the items of one answer may come to, so that a client of any size can take it. One item always goes. */
export const ANSWER_MAX_LENGTH = 8 * 1024 * 1024
