import { z } from 'zod'
import { Id, type EntityType } from '../base.ts'
import { CaIssued, Certificate, Identity, PersonalCredential, SshKey } from '../keys/credentials.ts'
import { PortForwardRule } from './forwards.ts'
import { CommandHistory, ConnectionHistory } from './history.ts'
import { Group, Host, KnownHost, Tag } from '../hosts/hosts.ts'
import { SessionLog } from '../terminal/session-log.ts'
import { Snippet, SnippetPackage } from '../snippets/snippets.ts'
import { SyncedSettings } from '../settings/synced-settings.ts'
import { cutText } from '../text/cut-text.ts'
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
/** Selects the schema by `type`, because tens of thousands of records are parsed when a library is opened. */
export const Entity = z.discriminatedUnion('type', [group, ...Object.values(others)])
export type Entity = z.infer<typeof Entity>

/**
 * Checks a record that was stored here or saved to a file. Earlier versions allowed longer texts and lists in some
 * places. They are cut, because whoever has the record would lose it if it were refused like one that is received.
 */
export function parseStored(stored: unknown): z.ZodSafeParseResult<Entity> {
  const result = Entity.safeParse(stored)
  if (result.success) return result
  const cut = structuredClone(stored)
  for (const issue of result.error.issues) {
    if (issue.code !== 'too_big') return result
    let holder = Object(cut)
    for (const name of issue.path.slice(0, -1)) holder = holder[name]
    const name = issue.path.at(-1)!
    const value: unknown = holder[name]
    if (typeof value === 'string') holder[name] = cutText(value, Number(issue.maximum))
    else if (Array.isArray(value)) holder[name] = value.slice(0, Number(issue.maximum))
    else return result
  }
  // The members of a list are checked only once it is short enough.
  return parseStored(cut)
}

/** The metadata that the local store adds to a record. */
export const RowMeta = z.object({
  /** The record's revision on the server; 0 if it was never synced. */
  revision: z.int().min(0),
  /** A local change is waiting to be pushed. */
  dirty: z.boolean(),
  localOnly: z.boolean(),
  updatedAt: z.int().min(0),
})
export type RowMeta = z.infer<typeof RowMeta>
export type EntityWithMeta = Entity & RowMeta

/** "local" is a vault without an account, "personal" is the account's own. */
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
  /** The account server requests a new vault key. */
  rotationRequired: z.boolean(),
  /** Whether the team requires its members to record their sessions. */
  recordSessions: z.boolean().optional(),
  /**
   * The vault stays on this device, but is neither shown nor used: the person has not accepted it, may not open it now,
   * or another signer has deleted it.
   */
  held: z.enum(['pending', 'deleted']).optional(),
})
export type Vault = z.infer<typeof Vault>
