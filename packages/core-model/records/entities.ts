import { z } from 'zod'
import { Id, type EntityType } from '../base.ts'
import { CaIssued, Certificate, Identity, PersonalCredential, SshKey } from '../keys/credentials.ts'
import { PortForwardRule } from './forwards.ts'
import { CommandHistory, ConnectionHistory } from './history.ts'
import { Group, Host, KnownHost, Tag } from '../hosts/hosts.ts'
import { SessionLog } from '../terminal/session-log.ts'
import { Snippet, SnippetPackage } from '../snippets/snippets.ts'
import { SyncedSettings } from '../settings/synced-settings.ts'
import { WorkspaceTemplate } from './workspace.ts'

export const ENTITY_SCHEMAS = {
  group: Group,
  host: Host,
  identity: Identity,
  key: SshKey,
  certificate: Certificate,
  known_host: KnownHost,
  snippet: Snippet,
  snippet_package: SnippetPackage,
  port_forward_rule: PortForwardRule,
  tag: Tag,
  connection_history: ConnectionHistory,
  command_history: CommandHistory,
  workspace_template: WorkspaceTemplate,
  session_log: SessionLog,
  synced_settings: SyncedSettings,
  personal_credential: PersonalCredential,
  ca_issued: CaIssued,
} as const satisfies Record<EntityType, z.ZodObject>

const { group, ...others } = ENTITY_SCHEMAS
/** Chooses the schema by `type`: a library has tens of thousands of records to read when it is opened. */
export const Entity = z.discriminatedUnion('type', [group, ...Object.values(others)])
export type Entity = z.infer<typeof Entity>

/** What never leaves the main process, by the record that holds it. */
export const SECRET_FIELDS: Readonly<Partial<Record<EntityType, readonly string[]>>> = {
  key: ['privateKey', 'passphrase'],
  identity: ['password'],
  personal_credential: ['password'],
  host: ['config.password', 'config.proxy.password'],
  group: ['config.password', 'config.proxy.password'],
}

/** What the local store keeps beside a record. */
export const RowMeta = z.object({
  /** The server's revision of the record; 0 when it was never synchronised. */
  revision: z.int().min(0),
  /** A local change waits to be pushed. */
  dirty: z.boolean(),
  localOnly: z.boolean(),
  updatedAt: z.int().min(0),
})
export type RowMeta = z.infer<typeof RowMeta>
export type EntityWithMeta = Entity & RowMeta

/** "local" is the vault of a profile without an account, "personal" the account's own. */
export const VaultKind = z.enum(['local', 'personal', 'team'])
export type VaultKind = z.infer<typeof VaultKind>

export const VaultPermission = z.enum(['owner', 'edit', 'view'])
export type VaultPermission = z.infer<typeof VaultPermission>

export const Vault = z.object({
  id: Id,
  kind: VaultKind,
  name: z.string(),
  teamId: Id.nullable(),
  permission: VaultPermission,
  keyVersion: z.int().min(0),
  loggingEnabled: z.boolean(),
  /** The account server asks for a new vault key. */
  rotationRequired: z.boolean(),
  /** A team asks its members to record their sessions. */
  recordSessions: z.boolean().optional(),
  /** Kept on this device, but neither shown nor used: not accepted, not allowed now, or deleted by another signer. */
  held: z.enum(['pending', 'deleted']).optional(),
})
export type Vault = z.infer<typeof Vault>
