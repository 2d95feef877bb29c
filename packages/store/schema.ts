import { fromUtf8, utf8 } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import type { SqlHandle } from './types.ts'

const SCHEMA_VERSION_META_KEY = '__schema_version__'

export interface Migration {
  version: number
  sql: string
}

/** Called before the schema of an existing database changes. */
export type BeforeMigrate = (versions: { from: number; to: number }) => Promise<void>

const META_TABLE = 'CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value BLOB NOT NULL);'

/** All `enc` columns, and `meta.value` except for the schema version, are encrypted with the device data key. */
const SCHEMA_MIGRATION_1 = `
${META_TABLE}
CREATE TABLE IF NOT EXISTS vaults (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  team_id TEXT,
  key_version INTEGER NOT NULL DEFAULT 0,
  permission TEXT NOT NULL,
  enc BLOB NOT NULL
);
CREATE TABLE IF NOT EXISTS vault_keys (
  vault_id TEXT NOT NULL,
  key_version INTEGER NOT NULL,
  enc BLOB NOT NULL,
  PRIMARY KEY (vault_id, key_version)
);
CREATE TABLE IF NOT EXISTS items (
  id TEXT PRIMARY KEY,
  vault_id TEXT NOT NULL,
  type TEXT NOT NULL,
  enc BLOB,
  revision INTEGER NOT NULL DEFAULT 0,
  deleted INTEGER NOT NULL DEFAULT 0,
  local_only INTEGER NOT NULL DEFAULT 0,
  dirty INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS items_vault_type ON items (vault_id, type, deleted);
CREATE TABLE IF NOT EXISTS outbox (
  seq INTEGER PRIMARY KEY AUTOINCREMENT,
  item_id TEXT NOT NULL,
  vault_id TEXT NOT NULL,
  type TEXT NOT NULL,
  op TEXT NOT NULL CHECK (op IN ('upsert', 'delete')),
  base_revision INTEGER NOT NULL,
  idem_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT
);
CREATE UNIQUE INDEX IF NOT EXISTS outbox_item ON outbox (item_id);
CREATE TABLE IF NOT EXISTS sync_cursors (vault_id TEXT PRIMARY KEY, cursor TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS log_chunks (
  log_id TEXT NOT NULL,
  idx INTEGER NOT NULL,
  enc BLOB NOT NULL,
  uploaded INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (log_id, idx)
);
CREATE TABLE IF NOT EXISTS pinned_keys (
  user_id TEXT PRIMARY KEY,
  fingerprint TEXT NOT NULL,
  box_pk TEXT NOT NULL,
  sign_pk TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS local_secrets (name TEXT PRIMARY KEY, enc BLOB NOT NULL);
`

const SCHEMA_MIGRATION_2 = `
CREATE TABLE IF NOT EXISTS recordings (id TEXT PRIMARY KEY, started_at INTEGER NOT NULL, enc BLOB NOT NULL);
CREATE TABLE IF NOT EXISTS recording_chunks (
  rec_id TEXT NOT NULL,
  idx INTEGER NOT NULL,
  enc BLOB NOT NULL,
  PRIMARY KEY (rec_id, idx)
);
`

/** The last synced version of an item that was edited since, so that edits of two devices can be merged. */
const SCHEMA_MIGRATION_3 = 'ALTER TABLE items ADD COLUMN base BLOB;'

/** Never change one that was released: existing profiles would lack the change. */
export const MIGRATIONS: readonly Migration[] = [
  { version: 1, sql: SCHEMA_MIGRATION_1 },
  { version: 2, sql: SCHEMA_MIGRATION_2 },
  { version: 3, sql: SCHEMA_MIGRATION_3 },
]

/**
 * Returns 0 for a database without a version. The version is not encrypted, because it is read before the key is
 * available.
 */
export async function readVersion(sql: SqlHandle): Promise<number> {
  await sql.exec(META_TABLE)
  const row = await sql.get<{ value: Uint8Array }>('SELECT value FROM meta WHERE key = ?', [SCHEMA_VERSION_META_KEY])
  const version = row ? Number(fromUtf8(row.value)) : 0
  return Number.isFinite(version) ? version : 0
}

async function writeVersion(sql: SqlHandle, version: number): Promise<void> {
  await sql.run('INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value', [
    SCHEMA_VERSION_META_KEY,
    utf8(String(version)),
  ])
}

/** Each migration is committed with its version, so that a failed one is repeated when the database is opened again. */
export async function runMigrations(
  sql: SqlHandle,
  beforeMigrate?: BeforeMigrate,
  migrations: readonly Migration[] = MIGRATIONS,
): Promise<void> {
  const from = await readVersion(sql)
  const newest = Math.max(...migrations.map(({ version }) => version))
  if (from > newest)
    throw internalError('STORE_NEWER', `The database has version ${from}; this Velmarch reads up to ${newest}`)
  const pending = migrations.filter(({ version }) => version > from).toSorted((a, b) => a.version - b.version)
  const to = pending.at(-1)?.version
  if (from > 0 && to !== undefined) await beforeMigrate?.({ from, to })
  for (const migration of pending)
    await sql.transaction(async (tx) => {
      await tx.exec(migration.sql)
      await writeVersion(tx, migration.version)
    })
}
