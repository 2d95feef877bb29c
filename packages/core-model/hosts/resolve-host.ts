import type { Certificate, Identity, PersonalCredential, SshKey } from '../keys/credentials.ts'
import type { ConfigOverrides, InheritableField } from './host-config.ts'
import type { Group, Host } from './hosts.ts'
import { KNOCK_DELAY_DEFAULT_MS } from './knock.ts'
import { findIn, isForeign } from '../records/vault-records.ts'
import type { Settings } from '../settings/settings.ts'
import type { Snippet } from '../snippets/snippets.ts'
import { WAKE_DEFAULT_PORT, WAKE_WAIT_DEFAULT_SEC } from './wake.ts'

export interface ValueSource {
  kind: 'host' | 'group' | 'identity' | 'personal' | 'default'
  id?: string | undefined
  name?: string | undefined
}

export const REFERRING_FIELDS = [
  'identityId',
  'keyId',
  'startupSnippetId',
  'hostChain',
  'identity.keyId',
  'parentGroupId',
] as const

/** A reference to a record that does not exist. */
export interface MissingRef {
  field: (typeof REFERRING_FIELDS)[number]
  id: string
}

/** The record that refers to the missing one. A missing group may also be that of another group. */
export function holderOf(resolved: ResolvedHostConfig, { field }: MissingRef): ValueSource {
  if (field === 'parentGroupId') return { kind: 'host' }
  return resolved[field === 'identity.keyId' ? 'keyId' : field].source
}

/** Read-only, because the hosts of a group share inherited values. */
export interface Resolved<Value> {
  readonly value: Value | null
  readonly source: ValueSource
}
type FieldValue<Field extends InheritableField> = NonNullable<ConfigOverrides[Field]>
export type ResolvedFields = { [Field in InheritableField]: Resolved<FieldValue<Field>> }

export type ResolvedHostConfig = ResolvedFields & {
  effectiveUsername: Resolved<string>
  effectivePassword: Resolved<string>
  effectiveKeyId: Resolved<string>
  missingRefs: MissingRef[]
}

/** The fields of a host that are needed for resolving. Unsaved hosts and groups have them too. */
export type Resolvable = Pick<Host, 'id' | 'vaultId' | 'label' | 'parentGroupId' | 'config'>

export interface ResolveContext {
  groupsById: ReadonlyMap<string, Group>
  identitiesById: ReadonlyMap<string, Identity>
  keysById: Records
  defaults: Settings
  personalCredentialFor?: (hostId: string) => PersonalCredential | null | undefined
  /** If omitted, startup snippets or jump hosts are not checked. */
  snippetsById?: ReadonlyMap<string, Snippet>
  hostsById?: ReadonlyMap<string, Host>
}

/** The settings of a machine on the route to a host. */
export interface ConnectLeg {
  resolved: ResolvedHostConfig
  /** What the machine's login refers to, but no longer exists, and the name of the group or identity that does so. */
  missingLogin?: { type: 'identity' | 'key'; holder: string | undefined } | undefined
}

/** Everything that a connection to a saved host needs, including secrets in plain text. */
export interface ConnectContext extends ConnectLeg {
  /** The jump hosts, in the order in which they are dialled. */
  hops: (ConnectLeg & { host: Host })[]
  keys: SshKey[]
  certificates: Certificate[]
  personalCredential: PersonalCredential | null
}

const DEFAULT_SOURCE: ValueSource = { kind: 'default' }

/** The effective settings of a host, and where each comes from. For several hosts, use a `hostResolver`. */
export function resolveHostConfig(host: Resolvable, context: ResolveContext): ResolvedHostConfig {
  return hostResolver(context)(host)
}

/**
 * Resolves many hosts with the same context. Inherited values are computed once for each group.
 *
 * References to another vault count as missing. Otherwise, somebody who can change a shared host could refer to a
 * personal identity, and have its password sent to an address of their choice.
 */
export function hostResolver(context: ResolveContext): (host: Resolvable) => ResolvedHostConfig {
  return resolverOf(context)
}

/** Only what says where a host leads and as whom, and what that depends on. */
const PLACE_FIELDS = [
  'sshPort',
  'telnetPort',
  'moshEnabled',
  'username',
  'password',
  'identityId',
  'keyId',
  'credentialsFromPersonal',
  'startupSnippetId',
  'hostChain',
] as const satisfies InheritableField[]

export type ResolvedPlace = Pick<ResolvedHostConfig, 'sshPort' | 'telnetPort' | 'moshEnabled' | 'effectiveUsername'>

/** A much faster `hostResolver` for long lists. */
export function placeResolver(context: ResolveContext): (host: Resolvable) => ResolvedPlace {
  return resolverOf(context, PLACE_FIELDS)
}

function resolverOf(
  context: ResolveContext,
  only?: readonly InheritableField[],
): (host: Resolvable) => ResolvedHostConfig {
  const values = defaultConfigValues(context.defaults)
  const fields = only ?? (Object.keys(values) as InheritableField[])
  const defaults = defaultLevel(values, fields)
  const inherited = new Map<string, ResolvedHostConfig>()

  return (host) => {
    const { vaultId, parentGroupId } = host
    const place = `${vaultId}/${parentGroupId}`
    let above = inherited.get(place)
    if (!above) inherited.set(place, (above = groupLevel(host, defaults, fields, context)))
    const resolved = mergeLevel(above, host, { kind: 'host', id: host.id, name: host.label }, fields, context)
    let loginVaultId = vaultId
    if (resolved.credentialsFromPersonal.value) {
      // Without a personal credential the host has no login: the saved one is never used instead.
      const credential = context.personalCredentialFor?.(host.id)
      const source: ValueSource = credential ? { kind: 'personal', id: credential.id } : { kind: 'personal' }
      const identityId = credential?.identityId ?? null
      loginVaultId = credential?.vaultId ?? vaultId
      const login = identityId === null ? credential : findIn(loginVaultId, context.identitiesById, identityId)
      Object.assign(resolved, loginOf(login, source))
      resolved.identityId = { value: identityId, source }
    }
    resolved.hostChain = withoutItself(host.id, resolved.hostChain)
    resolved.missingRefs = [...above.missingRefs, ...missingRefs(resolved, context, vaultId, loginVaultId)]
    // These records are looked up by id later, so ids from other vaults must be removed here.
    resolved.keyId = unlessForeign(resolved.keyId, loginVaultId, context.keysById)
    resolved.startupSnippetId = unlessForeign(resolved.startupSnippetId, vaultId, context.snippetsById)
    resolved.effectiveUsername = resolved.username
    resolved.effectivePassword = resolved.password
    resolved.effectiveKeyId = resolved.keyId
    return resolved
  }
}

/** A jump host may be in the group whose hosts it serves. It is then reached through the jump hosts before it. */
function withoutItself(id: string, chain: Resolved<string[]>): Resolved<string[]> {
  const position = chain.source.kind === 'host' ? -1 : (chain.value ?? []).indexOf(id)
  return position < 0 ? chain : { ...chain, value: chain.value!.slice(0, position) }
}

type ConfigValues = { [Field in InheritableField]: FieldValue<Field> | null }

/** The value of each field if neither the host nor a group sets it. */
function defaultConfigValues(settings: Settings): ConfigValues {
  return {
    sshPort: 22,
    username: null,
    password: null,
    identityId: null,
    keyId: null,
    credentialsFromPersonal: false,
    startupSnippetId: null,
    startupCommand: null,
    hostChain: [],
    proxy: null,
    env: {},
    themeId: settings.terminalThemeId,
    fontFamily: settings.fontFamily,
    fontSize: settings.fontSize,
    lineHeight: settings.lineHeight,
    charset: 'UTF-8',
    keepaliveIntervalSec: settings['ssh.keepaliveIntervalSec'],
    keepaliveCountMax: settings['ssh.keepaliveCountMax'],
    agentForwarding: settings['ssh.agentForwarding'],
    moshEnabled: false,
    moshServerCommand: null,
    moshPortRange: null,
    backspace: 'del',
    termType: settings.defaultTermType,
    telnetPort: 23,
    legacyAlgorithms: settings['ssh.legacyAlgorithms'],
    pqc: settings['ssh.pqc'],
    sftpStartPath: null,
    connectTimeoutSec: settings['ssh.connectTimeoutSec'],
    autoReconnect: settings['ssh.autoReconnect'],
    shellIntegration: false,
    autocomplete: settings.autocomplete,
    autocompleteHostLookup: settings.autocompleteHostLookup,
    tabColor: 'none',
    smartHighlight: settings.smartHighlight.enabled,
    sessionLogging: true,
    recordSessions: false,
    recordInput: false,
    metricsStrip: false,
    notify: [],
    tmuxAttach: false,
    tmuxSession: null,
    wakeMac: null,
    wakeAddress: null,
    wakePort: WAKE_DEFAULT_PORT,
    wakeBeforeConnect: false,
    wakeWaitSec: WAKE_WAIT_DEFAULT_SEC,
    knockSequence: null,
    knockDelayMs: KNOCK_DELAY_DEFAULT_MS,
  }
}

function defaultLevel(values: ConfigValues, fields: readonly InheritableField[]): ResolvedHostConfig {
  const none = { value: null, source: DEFAULT_SOURCE }
  const level = fields.map((field) => [field, { value: values[field], source: DEFAULT_SOURCE }])
  return {
    ...Object.fromEntries(level),
    effectiveUsername: none,
    effectivePassword: none,
    effectiveKeyId: none,
    missingRefs: [],
  }
}

/** The settings that a host inherits from its groups. */
function groupLevel(
  { vaultId, parentGroupId }: Resolvable,
  defaults: ResolvedHostConfig,
  fields: readonly InheritableField[],
  context: ResolveContext,
): ResolvedHostConfig {
  const groups = new Map<string, Group>()
  const missing: MissingRef[] = []
  for (let id = parentGroupId; id !== null;) {
    const group = findIn(vaultId, context.groupsById, id)
    if (!group || groups.has(id)) {
      missing.push({ field: 'parentGroupId', id })
      break
    }
    groups.set(id, group)
    id = group.parentGroupId
  }
  const level = [...groups.values()].reduceRight(
    (above, group) => mergeLevel(above, group, { kind: 'group', id: group.id, name: group.name }, fields, context),
    defaults,
  )
  return { ...level, missingRefs: missing }
}

/** Adds the values of one level to those of the levels above it. An identity overrides the login on its own level. */
function mergeLevel(
  above: ResolvedHostConfig,
  { config, vaultId }: Resolvable | Group,
  source: ValueSource,
  fields: readonly InheritableField[],
  { identitiesById }: ResolveContext,
): ResolvedHostConfig {
  const level = { ...above }
  for (const field of fields) setField(level, field, config[field], source)
  const { identityId: id } = config
  if (id) {
    const identity = findIn(vaultId, identitiesById, id)
    Object.assign(level, loginOf(identity, { kind: 'identity', id, ...(identity && { name: identity.label }) }))
  }
  return level
}

function setField<Field extends InheritableField>(
  level: { [Key in Field]: Resolved<FieldValue<Key>> },
  field: Field,
  value: ConfigOverrides[Field],
  source: ValueSource,
): void {
  if (value !== undefined) level[field] = { value, source }
}

type Login = { username?: string | null; password?: string | null; keyId?: string | null }

function loginOf(
  login: Login | null | undefined,
  source: ValueSource,
): Pick<ResolvedFields, 'username' | 'password' | 'keyId'> {
  return {
    username: { value: login?.username ?? null, source },
    password: { value: login?.password ?? null, source },
    keyId: { value: login?.keyId ?? null, source },
  }
}

function missingRefs(
  resolved: ResolvedHostConfig,
  context: ResolveContext,
  vaultId: string,
  loginVaultId: string,
): MissingRef[] {
  const { identityId, keyId, startupSnippetId, hostChain } = resolved
  const missing: MissingRef[] = []
  const check = (field: MissingRef['field'], id: string | null, records: Records | undefined, within = vaultId) => {
    if (id !== null && records && !findIn(within, records, id)) missing.push({ field, id })
  }
  check('identityId', identityId.value, context.identitiesById, loginVaultId)
  const isFromIdentity =
    keyId.source.kind === 'identity' || (keyId.source.kind === 'personal' && identityId.value !== null)
  check(isFromIdentity ? 'identity.keyId' : 'keyId', keyId.value, context.keysById, loginVaultId)
  check('startupSnippetId', startupSnippetId.value, context.snippetsById)
  for (const id of new Set(hostChain.value)) check('hostChain', id, context.hostsById)
  return missing
}

type Records = ReadonlyMap<string, { vaultId: string }>

function unlessForeign(reference: Resolved<string>, vaultId: string, records: Records | undefined): Resolved<string> {
  return records && isForeign(vaultId, records, reference.value) ? { ...reference, value: null } : reference
}
