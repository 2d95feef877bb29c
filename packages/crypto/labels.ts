/**
 * Every fixed text that is mixed into a key, a signature or a seal. Stored data, other devices and the
 * account server depend on each of them: never change one, and give a new use a text of its own.
 */

/** Associated data of secrets with one purpose. Fields follow, each after a "|". */
export const CONTEXTS = {
  userKeys: 'velmarch:v1:user-keys',
  vaultKey: 'velmarch:v1:vault-key',
  backup: 'velmarch:v1:backup',
  recovery: 'velmarch:v1:recovery',
  vaultName: 'velmarch:v1:vault-name',
  folderFile: 'velmarch:v1:folder-file',
  folderRecord: 'velmarch:v1:folder-record',
  secretsFile: 'velmarch:v1:secrets-file',
  share: 'velmarch:v2:share',
} as const

/** HKDF info texts. */
export const KEY_INFO = {
  authKey: 'velmarch:v1:derive-auth-key',
  kek: 'velmarch:v1:derive-kek',
  recoveryAuthKey: 'velmarch:v1:derive-recovery-auth-key',
} as const

/** HKDF info texts of the account server's own keys. */
export const SERVER_KEY_INFO = {
  /** Gives an address without an account the salt that it would have. */
  unknownSalt: 'velmarch:v1:server-unknown-salt',
  totp: 'velmarch:v1:server-totp',
} as const

/** What a signature or a commitment begins with, before the bytes that it is made over. */
export const STATEMENT_DOMAIN = 'velmarch:v1:team-statement|'
export const COMMIT_DOMAIN = 'velmarch:v1:vault-key-commitment|'
export const UPDATE_FEED_DOMAIN = 'velmarch:v1:update-feed\n'
export const SIGNED_DOMAINS = {
  attestation: 'velmarch:v1:policy-attestation|',
  proposal: 'velmarch:v1:team-proposal|',
} as const

/** Stands where an item's type stands, so none of the entity types may have this name. */
export const LOG_CHUNK_ITEM = 'log_chunk'

/** The first field of every row of the local database. */
export const LOCAL_ROW = 'local'

/** What a local row holds, beside the entity types, which name themselves. */
export const ROW_TYPES = {
  vault: 'vault',
  vaultKey: 'vault_key',
  meta: 'meta',
  localSecret: 'local_secret',
  logChunk: 'local_log_chunk',
  recording: 'recording',
  recordingChunk: 'recording_chunk',
  snapshot: 'snapshot',
} as const
