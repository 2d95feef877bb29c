/*
 * Builds a team by inserting rows straight into SQLite, without a request to the server. The rows
 * for team, vault, members, access and envelopes come first, then a statement derived from the
 * `team` fixture with the ids and people of the call. The returned ids are the given ones or, by
 * default, new ones.
 */
import { DatabaseSync } from 'node:sqlite'
import { join } from 'node:path'
import { toB64U } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import { encodeAnyTeamStatement } from '#crypto/statements/codec'
import { team } from '../profile/team.ts'
import type { Person, TestServer } from './account-server.ts'

interface StoredMember {
  person: Person
  /** Access to the team's only vault. */
  access?: 'edit' | 'view'
  /**
   * Stored with the access row; null if omitted. It has no effect without `access`.
   */
  until?: number
  isAdmin?: boolean
}

/**
 * Writes a team with one vault and a signed statement directly to the server's database, for tests of what such a team
 * can do. Stored signatures are not verified.
 */
export function storeTeam(
  server: TestServer,
  owner: Person,
  members: StoredMember[],
  { teamId = newId(), vaultId = newId(), offeredTo = null as string | null } = {},
) {
  const database = new DatabaseSync(join(server.data, 'velmarch.db'))
  const run = (sql: string, ...values: (string | number | null)[]) => database.prepare(sql).run(...values)
  run(
    'INSERT INTO teams (id, name, owner_id, pending_owner_id, created_at) VALUES (?, ?, ?, ?, 0)',
    teamId,
    'Ops',
    owner.userId,
    offeredTo,
  )
  run('INSERT INTO vaults (id, team_id, enc_name, key_version, logging) VALUES (?, ?, ?, 1, 1)', vaultId, teamId, 'bg')
  run('INSERT INTO members VALUES (?, ?, 0)', teamId, owner.userId)
  for (const { person, access, until = null } of members) {
    run('INSERT INTO members VALUES (?, ?, 0)', teamId, person.userId)
    // Somebody without access is still a member and appears in the statement, but gets neither an
    // access row nor an envelope.
    if (!access) continue
    run('INSERT INTO access VALUES (?, ?, ?, ?)', vaultId, person.userId, access, until)
    run(
      "INSERT INTO envelopes (vault_id, user_id, key_version, wrapped) VALUES (?, ?, 1, 'a2V5')",
      vaultId,
      person.userId,
    )
  }
  const { userId: ownerId } = owner
  // The fixture's first member is the template for the owner's row, and its `fp` is reused for
  // everybody.
  const [row] = team.members
  const statement = encodeAnyTeamStatement({
    ...team,
    teamId,
    ownerId,
    signedBy: ownerId,
    vaults: [],
    members: [
      { ...row!, userId: ownerId, confirmedBy: ownerId },
      ...members.map(({ person, isAdmin }) => ({
        userId: person.userId,
        fp: row!.fp,
        confirmedBy: ownerId,
        role: isAdmin ? ('admin' as const) : ('member' as const),
      })),
    ],
  })
  // The epoch column repeats the epoch inside the encoded body, which comes from the same fixture,
  // so the two agree.
  run(
    "INSERT INTO statements (team_id, epoch, signer_id, body, signature, received_at) VALUES (?, ?, ?, ?, 'c2ln', 0)",
    teamId,
    team.epoch,
    ownerId,
    toB64U(statement),
  )
  database.close()
  return { teamId, vaultId }
}
