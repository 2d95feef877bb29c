import { z } from 'zod'
import type { Certificate, Identity, PersonalCredential, SshKey } from '../keys/credentials.ts'
import { ConfigOverrides, INHERITABLE_FIELDS, type InheritableField } from './host-config.ts'
import type { Group, Host } from './hosts.ts'
import { KNOCK_DELAY_DEFAULT_MS } from './knock.ts'
import type { Settings } from '../settings/settings.ts'
import type { Snippet } from '../snippets/snippets.ts'
import { WAKE_DEFAULT_PORT, WAKE_WAIT_DEFAULT_SEC } from './wake.ts'

export const ValueSource = z.object({
  kind: z.enum(['host', 'group', 'identity', 'personal', 'default']),
  id: z.string().optional(),
  name: z.string().optional(),
})
export type ValueSource = z.infer<typeof ValueSource>

/** A reference to a record that does not exist. */
export const MissingRef = z.object({
  field: z.enum([...INHERITABLE_FIELDS, 'identity.keyId', 'parentGroupId']),
  id: z.string(),
})
export type MissingRef = z.infer<typeof MissingRef>

/** Read-only: the hosts of a group share what they inherit. */
export interface Resolved<Value> {
  readonly value: Value | null
  readonly source: ValueSource
}
type FieldValue<Field extends InheritableField> = NonNullable<ConfigOverrides[Field]>
type ResolvedFields = { [Field in InheritableField]: Resolved<FieldValue<Field>> }

export type ResolvedHostConfig = ResolvedFields & {
  effectiveUsername: Resolved<string>
  effectivePassword: Resolved<string>
  effectiveKeyId: Resolved<string>
  missingRefs: MissingRef[]
}

const resolvedOf = <Value>(value: z.ZodType<Value, Value>) => z.object({ value: value.nullable(), source: ValueSource })
const fields = INHERITABLE_FIELDS.map((field) => [field, resolvedOf<unknown>(ConfigOverrides.shape[field].unwrap())])
const resolvedFields: {
  [Field in InheritableField]: z.ZodType<Resolved<FieldValue<Field>>, Resolved<FieldValue<Field>>>
} = Object.fromEntries(fields)
export const ResolvedHostConfig: z.ZodType<ResolvedHostConfig, ResolvedHostConfig> = z.object({
  ...resolvedFields,
  effectiveUsername: resolvedOf(z.string()),
  effectivePassword: resolvedOf(z.string()),
  effectiveKeyId: resolvedOf(z.string()),
  missingRefs: z.array(MissingRef),
})

export interface ResolveContext {
  groupsById: ReadonlyMap<string, Group>
  identitiesById: ReadonlyMap<string, Identity>
  keysById: ReadonlyMap<string, SshKey>
  defaults: Settings
  personalCredentialFor?: (hostId: string) => PersonalCredential | null | undefined
  /** Without these, startup snippets or jump hosts are not checked. */
  snippetsById?: ReadonlyMap<string, Snippet>
  hostsById?: ReadonlyMap<string, Host>
}

/** What a connection to a saved host needs. It holds secrets in the clear. */
export interface ConnectContext {
  resolved: ResolvedHostConfig
  /** The jump hosts, first to last. */
  hops: { host: Host; resolved: ResolvedHostConfig }[]
  keys: SshKey[]
  certificates: Certificate[]
  personalCredential: PersonalCredential | null
}

export const DEFAULT_SOURCE: ValueSource = { kind: 'default' }

/** What a host really uses, and where each value comes from. For more than one host make a `hostResolver`. */
export function resolveHostConfig(host: Host, context: ResolveContext): ResolvedHostConfig {
  return hostResolver(context)(host)
}

/**
 * Resolves many hosts with one context. What the groups above a host give is worked out once for each group; a host
 * lays its own few values over it.
 */
export function hostResolver(context: ResolveContext): (host: Host) => ResolvedHostConfig {
  const { identitiesById, personalCredentialFor } = context
  const defaults = defaultLevel(context.defaults)
  const inherited = new Map<string | null, ResolvedHostConfig>()

  return (host) => {
    let above = inherited.get(host.parentGroupId)
    if (!above) inherited.set(host.parentGroupId, (above = groupLevel(host.parentGroupId, defaults, context)))
    const resolved = layOver(above, host.config, { kind: 'host', id: host.id, name: host.label }, identitiesById)
    if (resolved.credentialsFromPersonal.value) {
      // Without a personal credential the host has no login: the saved ones are never used in its place.
      const credential = personalCredentialFor?.(host.id)
      const source: ValueSource = credential ? { kind: 'personal', id: credential.id } : { kind: 'personal' }
      const identityId = credential?.identityId ?? null
      Object.assign(resolved, loginOf(identityId === null ? credential : identitiesById.get(identityId), source))
      resolved.identityId = { value: identityId, source }
    }
    resolved.effectiveUsername = resolved.username
    resolved.effectivePassword = resolved.password
    resolved.effectiveKeyId = resolved.keyId
    resolved.missingRefs = [...above.missingRefs, ...missingRefs(resolved, context)]
    return resolved
  }
}

type ConfigValues = { [Field in InheritableField]: FieldValue<Field> | null }

/** What a field is when neither the host nor a group sets it. */
export function defaultConfigValues(settings: Settings): ConfigValues {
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

function defaultLevel(settings: Settings): ResolvedHostConfig {
  const none = { value: null, source: DEFAULT_SOURCE }
  const fields = Object.entries(defaultConfigValues(settings)).map(([field, value]) => [
    field,
    { value, source: DEFAULT_SOURCE },
  ])
  return {
    ...Object.fromEntries(fields),
    effectiveUsername: none,
    effectivePassword: none,
    effectiveKeyId: none,
    missingRefs: [],
  }
}

/** What a host in this group inherits. */
function groupLevel(groupId: string | null, defaults: ResolvedHostConfig, context: ResolveContext): ResolvedHostConfig {
  const groups = new Map<string, Group>()
  const missing: MissingRef[] = []
  for (let id = groupId; id !== null;) {
    const group = context.groupsById.get(id)
    if (!group || groups.has(id)) {
      missing.push({ field: 'parentGroupId', id })
      break
    }
    groups.set(id, group)
    id = group.parentGroupId
  }
  const level = [...groups.values()].reduceRight(
    (above, { id, name, config }) => layOver(above, config, { kind: 'group', id, name }, context.identitiesById),
    defaults,
  )
  return { ...level, missingRefs: missing }
}

/** The values of one level over those of the levels above it. An identity beats the login set on its own level. */
function layOver(
  above: ResolvedHostConfig,
  config: ConfigOverrides,
  source: ValueSource,
  identitiesById: ResolveContext['identitiesById'],
): ResolvedHostConfig {
  const level = { ...above }
  for (const field of INHERITABLE_FIELDS) setField(level, field, config[field], source)
  const { identityId: id } = config
  if (id) {
    const identity = identitiesById.get(id)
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

function missingRefs(resolved: ResolvedHostConfig, context: ResolveContext): MissingRef[] {
  const { identityId, keyId, startupSnippetId, hostChain } = resolved
  const missing: MissingRef[] = []
  const check = (field: MissingRef['field'], id: string | null, records?: ReadonlyMap<string, unknown>) => {
    if (id !== null && records && !records.has(id)) missing.push({ field, id })
  }
  check('identityId', identityId.value, context.identitiesById)
  const isFromIdentity =
    keyId.source.kind === 'identity' || (keyId.source.kind === 'personal' && identityId.value !== null)
  check(isFromIdentity ? 'identity.keyId' : 'keyId', keyId.value, context.keysById)
  check('startupSnippetId', startupSnippetId.value, context.snippetsById)
  for (const id of new Set(hostChain.value)) check('hostChain', id, context.hostsById)
  return missing
}
