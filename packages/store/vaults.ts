import { Vault } from '#core-model/records/entities'
import { FIRST_VAULT_NAME } from '#core-model/records/personal-vault'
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
  return readable(found, readerOf(rows), ({ id }) => ({ type: ROW_TYPES.vault, id }))
}

/**
 * Gives the person's own vaults a new name if theirs is damaged, because without its vault, no record can be seen. Those
 * of teams come back with the next sync. Returns whether there was such damage. Throws if the key is wrong.
 */
export async function restoreOwnVaults(sql: SqlHandle, rows: RowSeal): Promise<boolean> {
  const found = await sql.all<VaultRow>(SELECT_VAULTS)
  const intact = new Set(readVaults(rows, found).map(({ id }) => id))
  const damaged = found.filter(({ id }) => !intact.has(id))
  if (damaged.length === found.length && !(await opensVaultKey(sql, rows))) damaged.forEach(readerOf(rows))
  const own = damaged.filter(({ kind }) => kind !== 'team')
  for (const { enc: _enc, ...plain } of own) {
    const unknown = { name: FIRST_VAULT_NAME, loggingEnabled: false, rotationRequired: false }
    await writeVault(sql, rows, Vault.parse({ ...plain, ...unknown }))
  }
  return own.length > 0
}

const readerOf =
  (rows: RowSeal) =>
  ({ enc, ...plain }: VaultRow): Vault =>
    Vault.parse({ ...Object(rows.openJson(ROW_TYPES.vault, plain.id, enc)), ...plain })

/** Each vault has a key, so one of them tells a damaged vault from the wrong key. */
async function opensVaultKey(sql: SqlHandle, rows: RowSeal): Promise<boolean> {
  const keys = await sql.all<{ rowId: string; enc: Uint8Array }>(
    "SELECT vault_id || ':' || key_version AS rowId, enc FROM vault_keys",
  )
  return readable(keys, ({ rowId, enc }) => rows.open(ROW_TYPES.vaultKey, rowId, enc), Object).length > 0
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
