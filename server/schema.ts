/*
 * Builds and upgrades the SQLite schema from an ordered list of SQL scripts, where a script's
 * position in the list is the version it leads to. A new database runs the same scripts from the
 * first one on as an old one that catches up, so the first script alone is not the current schema:
 * `sessions`, for example, gets its `provider` column only in the tenth. Later scripts build on
 * tables, columns and rows of earlier ones, as the eleventh reads `earlier_keys` and sets
 * `is_outdated`, both from the fourth. So a new script belongs at the end; inserting, removing or
 * reordering one would shift the numbers that existing databases have stored.
 */
import type { DatabaseSync } from 'node:sqlite'

/** Each migration brings the database to the next version. Never change one that was released. */
const MIGRATIONS = [
  `
  -- A purged account keeps its row: what teams have signed names it, and its public keys.
  CREATE TABLE users (
    id TEXT PRIMARY KEY,
    -- As it was typed, and as it is compared. A purged account has neither.
    email TEXT,
    email_key TEXT UNIQUE,
    name TEXT NOT NULL,
    handle TEXT UNIQUE,
    email_verified INTEGER NOT NULL DEFAULT 0,
    auth_digest BLOB NOT NULL,
    kdf TEXT NOT NULL,
    box_pk TEXT NOT NULL,
    sign_pk TEXT NOT NULL,
    wrapped_user_keys TEXT NOT NULL,
    -- Sealed. The step is the last one that was used.
    totp_secret BLOB,
    totp_pending BLOB,
    totp_step INTEGER,
    recovery_digest BLOB,
    recovery_kek TEXT,
    recovery_at INTEGER,
    created_at INTEGER NOT NULL,
    deleted_at INTEGER
  ) STRICT;

  CREATE TABLE recovery_codes (
    digest BLOB PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX recovery_codes_by_user ON recovery_codes (user_id);

  CREATE TABLE passkeys (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users,
    name TEXT NOT NULL,
    public_key BLOB NOT NULL,
    counter INTEGER NOT NULL,
    synced INTEGER NOT NULL,
    backed_up INTEGER NOT NULL,
    device_id TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    last_used_at INTEGER
  ) STRICT;
  CREATE INDEX passkeys_by_user ON passkeys (user_id);

  CREATE TABLE identities (
    provider TEXT NOT NULL,
    subject TEXT NOT NULL,
    user_id TEXT NOT NULL REFERENCES users,
    PRIMARY KEY (provider, subject)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE devices (
    user_id TEXT NOT NULL REFERENCES users,
    id TEXT NOT NULL,
    name TEXT NOT NULL,
    platform TEXT NOT NULL,
    app_version TEXT,
    last_seen_at INTEGER NOT NULL,
    ssh_keys TEXT NOT NULL DEFAULT '[]',
    revoked_at INTEGER,
    PRIMARY KEY (user_id, id)
  ) STRICT, WITHOUT ROWID;

  -- The last of each device, and the revisions that it stored: a device repeats no other.
  CREATE TABLE pushes (
    user_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    key TEXT NOT NULL,
    stored TEXT NOT NULL,
    PRIMARY KEY (user_id, device_id),
    FOREIGN KEY (user_id, device_id) REFERENCES devices ON DELETE CASCADE
  ) STRICT;

  -- One that is open for each device. An ended one stays, to tell its device why.
  CREATE TABLE sessions (
    token_digest BLOB PRIMARY KEY,
    user_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    factor TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    step_up_until INTEGER,
    ended TEXT,
    FOREIGN KEY (user_id, device_id) REFERENCES devices ON DELETE CASCADE
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX sessions_by_device ON sessions (user_id, device_id);

  CREATE TABLE teams (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    owner_id TEXT NOT NULL REFERENCES users,
    pending_owner_id TEXT,
    pending_owner_leaves INTEGER NOT NULL DEFAULT 0,
    require_2fa INTEGER NOT NULL DEFAULT 0,
    record_sessions INTEGER NOT NULL DEFAULT 0,
    digest_frequency TEXT NOT NULL DEFAULT 'off',
    digest_sent_at INTEGER,
    owner_priority_until INTEGER,
    pruned_before INTEGER,
    -- By key: what members are held to until a change that another than the owner signed reaches them.
    late_policies TEXT NOT NULL DEFAULT '{}',
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX teams_by_owner ON teams (owner_id);

  -- The owner too.
  CREATE TABLE members (
    team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users,
    joined_at INTEGER NOT NULL,
    PRIMARY KEY (team_id, user_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX members_by_user ON members (user_id);

  CREATE TABLE invites (
    token_digest BLOB PRIMARY KEY,
    team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
    email_key TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE saml (
    team_id TEXT PRIMARY KEY REFERENCES teams ON DELETE CASCADE,
    organization TEXT NOT NULL UNIQUE,
    config TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE vaults (
    id TEXT PRIMARY KEY,
    -- One of the two.
    user_id TEXT REFERENCES users,
    team_id TEXT REFERENCES teams ON DELETE CASCADE,
    enc_name TEXT NOT NULL,
    key_version INTEGER NOT NULL,
    logging INTEGER NOT NULL,
    rotation_required INTEGER NOT NULL DEFAULT 0,
    -- The newest that an item has, and the newest deletion that was forgotten.
    revision INTEGER NOT NULL DEFAULT 0,
    floor INTEGER NOT NULL DEFAULT 0,
    deleted_at INTEGER,
    deleted_by TEXT,
    purge_after INTEGER
  ) STRICT;
  CREATE INDEX vaults_by_user ON vaults (user_id);
  CREATE INDEX vaults_by_team ON vaults (team_id);

  CREATE TABLE envelopes (
    vault_id TEXT NOT NULL REFERENCES vaults ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users,
    key_version INTEGER NOT NULL,
    wrapped TEXT NOT NULL,
    sender_id TEXT,
    signature TEXT,
    PRIMARY KEY (vault_id, user_id, key_version)
  ) STRICT, WITHOUT ROWID;

  -- The team's newest statement says who has access. Its owner has it without a row.
  CREATE TABLE access (
    vault_id TEXT NOT NULL REFERENCES vaults ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users,
    permission TEXT NOT NULL,
    expires_at INTEGER,
    PRIMARY KEY (vault_id, user_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX access_by_user ON access (user_id);

  CREATE TABLE items (
    vault_id TEXT NOT NULL REFERENCES vaults ON DELETE CASCADE,
    id TEXT NOT NULL,
    type TEXT NOT NULL,
    revision INTEGER NOT NULL,
    key_version INTEGER NOT NULL,
    -- Null for a deleted one.
    data TEXT,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (vault_id, id)
  ) STRICT;
  CREATE INDEX items_by_revision ON items (vault_id, revision);
  CREATE INDEX items_deleted ON items (updated_at) WHERE data IS NULL;

  CREATE TABLE log_chunks (
    vault_id TEXT NOT NULL REFERENCES vaults ON DELETE CASCADE,
    log_id TEXT NOT NULL,
    idx INTEGER NOT NULL,
    key_version INTEGER NOT NULL,
    stored_at INTEGER NOT NULL,
    data TEXT NOT NULL,
    PRIMARY KEY (vault_id, log_id, idx)
  ) STRICT;

  CREATE TABLE statements (
    team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
    epoch INTEGER NOT NULL,
    signer_id TEXT NOT NULL,
    signature TEXT NOT NULL,
    received_at INTEGER NOT NULL,
    -- The revision of the rules that the owner signed with, 0 before version 3. Null where another member signed.
    owner_revision INTEGER,
    -- It went on after the tail was full, since it only makes the team safer.
    in_band INTEGER NOT NULL DEFAULT 0,
    -- Against the statement before it, where that is shorter. The long ones stand last, so that the rest is read alone.
    patch TEXT,
    body TEXT NOT NULL,
    PRIMARY KEY (team_id, epoch)
  ) STRICT;
  CREATE INDEX anchors ON statements (team_id, epoch) WHERE owner_revision IS NOT NULL;

  CREATE TABLE proposals (
    team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
    id TEXT NOT NULL,
    proposer_id TEXT NOT NULL,
    body TEXT NOT NULL,
    signature TEXT NOT NULL,
    received_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    outcome TEXT,
    PRIMARY KEY (team_id, id)
  ) STRICT;

  CREATE TABLE attestations (
    team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users,
    device_id TEXT NOT NULL,
    body TEXT NOT NULL,
    signature TEXT NOT NULL,
    received_at INTEGER NOT NULL,
    PRIMARY KEY (team_id, user_id, device_id)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE audit (
    id INTEGER PRIMARY KEY,
    team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
    user_id TEXT,
    actor_id TEXT NOT NULL,
    type TEXT NOT NULL,
    meta TEXT NOT NULL,
    at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX audit_by_team ON audit (team_id, id);

  CREATE TABLE deleted_teams (
    user_id TEXT NOT NULL REFERENCES users,
    team_id TEXT NOT NULL,
    name TEXT NOT NULL,
    deleted_at INTEGER NOT NULL,
    by_user INTEGER NOT NULL,
    PRIMARY KEY (user_id, team_id)
  ) STRICT, WITHOUT ROWID;

  -- Ids of vaults that are gone, which no other vault may take.
  CREATE TABLE spent_vault_ids (id TEXT PRIMARY KEY) STRICT, WITHOUT ROWID;
  `,
  `
  -- For each start of the server: the newest revision before it, and the first one assigned after it.
  CREATE TABLE starts (last_revision INTEGER NOT NULL, next_revision INTEGER PRIMARY KEY) STRICT;
  `,
  `
  -- The account that sent the item. Null for items from before this column.
  ALTER TABLE items ADD COLUMN written_by TEXT;
  `,
  `
  -- The public keys that accounts had before they were reset: what they signed for their teams stays verifiable.
  CREATE TABLE earlier_keys (
    user_id TEXT NOT NULL REFERENCES users,
    fingerprint TEXT NOT NULL,
    box_pk TEXT NOT NULL,
    sign_pk TEXT NOT NULL,
    -- Of the keys that replaced them, and their signature for these. Older clients sign nothing.
    next_fingerprint TEXT NOT NULL,
    next_signature TEXT,
    PRIMARY KEY (user_id, fingerprint)
  ) STRICT, WITHOUT ROWID;

  -- Sealed for keys that the account had before it was reset, so nobody can open it.
  ALTER TABLE envelopes ADD COLUMN is_outdated INTEGER NOT NULL DEFAULT 0;
  `,
  `
  -- Every handle that an account has had. Hosts go on fetching keys from its address, so nobody else ever gets it.
  CREATE TABLE handles (
    handle TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users
  ) STRICT, WITHOUT ROWID;
  INSERT INTO handles SELECT handle, id FROM users WHERE handle IS NOT NULL;

  -- The team whose invitation brought the account into being.
  ALTER TABLE users ADD COLUMN invited_by TEXT;
  `,
  `
  -- What a deletion says about itself, sealed like an item.
  ALTER TABLE items ADD COLUMN deletion TEXT;
  `,
  `
  -- Reports, digests and the status of a chain read the events of the last days.
  CREATE INDEX audit_by_time ON audit (team_id, at, type);
  `,
  `
  -- What the server's clock has shown, in one row.
  CREATE TABLE clock (id INTEGER PRIMARY KEY, settled INTEGER NOT NULL, latest INTEGER NOT NULL) STRICT;
  `,
  `
  ALTER TABLE invites ADD COLUMN created_by TEXT;
  `,
  `
  -- Whether the person has proven a second factor since this session began.
  ALTER TABLE sessions ADD COLUMN has_second_factor INTEGER NOT NULL DEFAULT 0;
  UPDATE sessions SET has_second_factor = 1 WHERE factor IN ('totp', 'passkey');
  -- The identity provider that vouched for the person at the sign-in, as in "identities".
  ALTER TABLE sessions ADD COLUMN provider TEXT;
  UPDATE sessions SET provider = (SELECT provider FROM identities WHERE identities.user_id = sessions.user_id)
    WHERE factor IN ('sso', 'saml');
  -- The link was only in the mail, so whoever has it reads the mail of that address.
  ALTER TABLE invites ADD COLUMN is_mailed INTEGER NOT NULL DEFAULT 0;
  `,
  `
  -- Sealed by somebody who has reset their account since: new devices cannot verify the signature.
  UPDATE envelopes SET is_outdated = 1
  WHERE sender_id <> user_id AND sender_id IN (SELECT user_id FROM earlier_keys) AND vault_id IN (
    SELECT id FROM vaults WHERE NOT EXISTS (
      SELECT 1 FROM statements WHERE statements.team_id = vaults.team_id AND owner_revision > 0));
  `,
  `
  -- What people were called then: anybody can rename their account.
  ALTER TABLE audit ADD COLUMN actor_name TEXT;
  ALTER TABLE audit ADD COLUMN user_name TEXT;
  `,
]

/**
 * Compares the version stored in the database with the length of the list and runs the scripts in
 * between, oldest first. It works synchronously, so the schema is current once it returns, and a
 * second call on the same database changes nothing. The connection must not be inside a
 * transaction, because each step begins its own and SQLite does not nest them. An error reaches
 * the caller, and the steps that were committed before it stay in place.
 */
export function migrate(sqlite: DatabaseSync): void {
  const version = Number(sqlite.prepare('PRAGMA user_version').get()?.['user_version'])
  // The list has twelve scripts, so a stored 12 is current and passes, while 13 means that a
  // longer list has already changed this database. Going on would run queries against a schema
  // that this code does not know. The check stands before the loop because the loop would not
  // notice: for 13 no index is high enough, so it would end silently as if the database were
  // current. Nothing has been written when this throws, and the data stays as it was.
  if (version > MIGRATIONS.length) throw new Error('The data was written by a newer version of the server')
  // The index counts from 0 and the version from 1, so a stored version equals the index of the
  // next script to run. At version 10, the indexes 0 to 9 are skipped, index 10 runs and stores
  // 11, then index 11 runs and stores 12. The new number is set inside the same transaction as the
  // script, and SQLite rolls it back with the rest, so a database never keeps a script's changes
  // without its number or the number without the changes. Without that, an interrupted step could
  // run twice, and its `CREATE TABLE` or `ADD COLUMN` would fail on what already exists.
  for (const [index, sql] of MIGRATIONS.entries())
    if (index >= version) sqlite.exec(`BEGIN; ${sql}; PRAGMA user_version = ${index + 1}; COMMIT`)
}
