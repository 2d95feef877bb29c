/**
 * All constant texts that are part of a key derivation, a signature or associated data. Stored data, other devices and
 * the account server depend on them: never change one, and give each new purpose its own text.
 */

/** Associated data for secrets with a single purpose. Further fields follow, each after a "|". */
export const CONTEXTS = {
  userKeys: 'velmarch:v1:user-keys',
  vaultKey: 'velmarch:v1:vault-key',
  backup: 'velmarch:v1:backup',
  backupOrigin: 'velmarch:v1:backup-origin',
  recovery: 'velmarch:v1:recovery',
  vaultName: 'velmarch:v1:vault-name',
  folderFile: 'velmarch:v1:folder-file',
  folderRecord: 'velmarch:v1:folder-record',
  secretsFile: 'velmarch:v1:secrets-file',
  share: 'velmarch:v2:share',
} as const

/** The info parameters of HKDF. */
export const KEY_INFO = {
  authKey: 'velmarch:v1:derive-auth-key',
  kek: 'velmarch:v1:derive-kek',
  recoveryAuthKey: 'velmarch:v1:derive-recovery-auth-key',
} as const

/** The info parameters of HKDF for the account server's own keys. */
export const SERVER_KEY_INFO = {
  /** Generates a stable fake salt for addresses without an account. */
  unknownSalt: 'velmarch:v1:server-unknown-salt',
  totp: 'velmarch:v1:server-totp',
} as const

/** The prefixes of signed data and commitments. */
export const STATEMENT_DOMAIN = 'velmarch:v1:team-statement|'
export const COMMIT_DOMAIN = 'velmarch:v1:vault-key-commitment|'
export const EARLIER_KEYS_DOMAIN = 'velmarch:v1:earlier-account-keys|'
export const MEMBERSHIP_DOMAIN = 'velmarch:v1:team-membership|'
export const UPDATE_FEED_DOMAIN = 'velmarch:v1:update-feed\n'
export const SIGNED_DOMAINS = {
  attestation: 'velmarch:v1:policy-attestation|',
  proposal: 'velmarch:v1:team-proposal|',
} as const

/** Used in place of an item's type, so no entity type may have this name. */
export const LOG_CHUNK_ITEM = 'log_chunk'

/** The first field in the associated data of all rows of the local database. */
export const LOCAL_ROW = 'local'

/** The types of local rows that are not entities. */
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
