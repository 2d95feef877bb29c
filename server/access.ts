import type { VaultAccess } from '#core-model/account/team-views'
import type { VaultPermission } from '#core-model/records/entities'
import type { ServerContext } from './handler.ts'

/** A vault that an account may open. */
export interface OpenVault {
  id: string
  teamId: string | null
  permission: VaultPermission
  encName: string
  keyVersion: number
  logging: number
  rotationRequired: number
  /** Null for a personal vault. */
  recordSessions: number | null
  revision: number
  floor: number
}

/**
 * A personal vault is open to its account. A team's vault is open to the team's owner, and to members who have its key
 * and whose access has not expired. `some` selects the vault ids to check.
 */
const openAmong = (some: string) => `
  SELECT vaults.id, vaults.team_id AS teamId, enc_name AS encName, key_version AS keyVersion, logging,
    rotation_required AS rotationRequired, record_sessions AS recordSessions, revision, floor,
    CASE WHEN coalesce(vaults.user_id, owner_id) = ?1 THEN 'owner' ELSE permission END AS permission
  -- In this order: the planner would rather read every vault there is.
  FROM (${some}) AS asked CROSS JOIN vaults ON vaults.id = asked.id
    LEFT JOIN teams ON teams.id = vaults.team_id
    LEFT JOIN access ON vault_id = vaults.id AND access.user_id = ?1 AND (expires_at IS NULL OR expires_at > ?2)
  WHERE deleted_at IS NULL AND (
    coalesce(vaults.user_id, owner_id) = ?1 OR permission IS NOT NULL
      AND EXISTS (SELECT 1 FROM members WHERE members.team_id = vaults.team_id AND members.user_id = ?1)
      AND EXISTS (SELECT 1 FROM envelopes WHERE envelopes.vault_id = vaults.id AND envelopes.user_id = ?1)
  )`

const ONE = openAmong('SELECT ?3 AS id')
const ALL = openAmong(`
  SELECT id FROM vaults WHERE user_id = ?1
  UNION SELECT vault_id FROM access WHERE user_id = ?1
  UNION SELECT vaults.id FROM teams JOIN vaults ON vaults.team_id = teams.id WHERE owner_id = ?1`)

/** Undefined for a vault that is closed to the account, and for one that does not exist. */
export function openVault({ database, now }: ServerContext, userId: string, vaultId: string): OpenVault | undefined {
  return database.get<Row>(ONE, userId, now(), vaultId)
}

/** All vaults that are open to an account. */
export function openVaults({ database, now }: ServerContext, userId: string): OpenVault[] {
  return database.all<Row>(ALL, userId, now())
}

/** The accounts that a vault is open to. */
export function readersOf({ database, now }: ServerContext, vaultId: string): string[] {
  const rows = database.all<{ userId: string }>(
    `SELECT coalesce(vaults.user_id, owner_id) AS userId
     FROM vaults LEFT JOIN teams ON teams.id = vaults.team_id WHERE vaults.id = ?1 AND deleted_at IS NULL
     UNION
     SELECT access.user_id FROM access JOIN vaults ON vaults.id = vault_id
       JOIN members ON members.team_id = vaults.team_id AND members.user_id = access.user_id
     WHERE vault_id = ?1 AND deleted_at IS NULL AND (expires_at IS NULL OR expires_at > ?2)
       AND EXISTS (SELECT 1 FROM envelopes WHERE envelopes.vault_id = ?1 AND envelopes.user_id = access.user_id)`,
    vaultId,
    now(),
  )
  return rows.map(({ userId }) => userId)
}

type Row = Omit<OpenVault, 'permission'> & { permission: 'owner' | VaultAccess }
