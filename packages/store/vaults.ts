import { Vault } from '#core-model/records/entities'
import { ROW_TYPES } from '#crypto/labels'
import { readable, type RowSeal } from './row-seal.ts'
import type { SqlHandle } from './types.ts'

export type VaultRow = {
  id: string
  kind: string
  teamId: string | null
  keyVersion: number
  permission: string
  enc: Uint8Array
}
export const SELECT_VAULTS =
  'SELECT id, kind, team_id AS teamId, key_version AS keyVersion, permission, enc FROM vaults'

export function readVaults(rows: RowSeal, found: readonly VaultRow[]): Vault[] {
  const read = ({ enc, ...plain }: VaultRow) =>
    Vault.parse({ ...Object(rows.openJson(ROW_TYPES.vault, plain.id, enc)), ...plain })
  const vaults = readable(found, read, ({ id }) => ({ type: ROW_TYPES.vault, id }))
  // Damage would not affect every row, so the key must be wrong. An empty profile would hide that, so this throws.
  if (vaults.length === 0) found.forEach(read)
  return vaults
}

export async function writeVault(sql: SqlHandle, rows: RowSeal, vault: Vault): Promise<void> {
  const { id, kind, teamId, keyVersion, permission, ...sealed } = Vault.parse(vault)
  await sql.run(
    `INSERT INTO vaults (id, kind, team_id, key_version, permission, enc) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET kind = excluded.kind, team_id = excluded.team_id,
       key_version = excluded.key_version, permission = excluded.permission, enc = excluded.enc`,
    [id, kind, teamId, keyVersion, permission, rows.sealJson(ROW_TYPES.vault, id, sealed)],
  )
}
