import type { ConnectPlan } from '#core-model/connect/connect-progress'
import type { ProxySpec } from '#core-model/hosts/proxy'
import type { Certificate, SshKey } from '#core-model/keys/credentials'
import { internalError } from '#core-model/errors'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { knownHostVia } from '#core-model/hosts/known-hosts'
import { AgentForwarding, forwardsMore } from '#core-model/keys/agents'
import { KNOCK_DELAY_DEFAULT_MS, parseKnockSequence } from '#core-model/hosts/knock'
import { type EffectivePolicy, effective } from '#core-model/policy/policy'
import type { ConnectContext, ConnectLeg, ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import type { AuthSpec, ConnectSpec, HopSpec, KeyMaterial } from '#rpc/types'
import type { LinkedConnect } from './ports.ts'
import { type ConnectTarget, QUICK_VAULT_ID, type ResolvedTarget } from './target.ts'

export const DEFAULT_SSH_PORT = 22
const DEFAULT_TELNET_PORT = 23
/** Prefix for the reference of a key from the person's ssh config; its path follows. */
export const LINKED_KEY_PREFIX = 'file:'

export interface BuildOptions {
  /** The remembered passphrases, by key id. */
  passphrases: ReadonlyMap<string, string>
  /** Whether other people can change the destination. */
  sharedVault: boolean
  agentPath?: string
  policyFor(vaultIds: (string | null)[]): EffectivePolicy
}

export interface HopMeta extends ConnectTarget, ConnectLeg {
  /** The name of the key for the login, if none of its certificates is valid any more. */
  expiredKey?: string | undefined
  /** The person's ssh config has said how to log in. */
  isConfigured?: boolean
  /** A team's policy forbids old algorithms. */
  forbidsLegacy?: boolean
  /** The fingerprints of the host keys that were known when the connect began. */
  knownKeys?: ReadonlySet<string>
}

/** The reference of a saved key is its id. */
export interface BuiltSpec {
  spec: ConnectSpec
  /** One entry for each hop of the spec. */
  hops: HopMeta[]
}

interface Build extends BuildOptions {
  context: ConnectContext
  settings: Settings
  policy: EffectivePolicy
  now: number
}

/** The strictest policy of all vaults on the route applies to the whole connection. */
export function buildConnectSpec(
  context: ConnectContext,
  settings: Settings,
  { label, address, hostId, vaultId }: ConnectTarget,
  options: BuildOptions,
  now: number,
): BuiltSpec {
  const { resolved, missingLogin } = context
  const jumps = context.hops.map(({ host, resolved, missingLogin }) => {
    const hostId = host.vaultId === QUICK_VAULT_ID ? null : host.id
    return { label: host.label, address: host.address, hostId, vaultId: host.vaultId, resolved, missingLogin }
  })
  const hops = [...jumps, { label, address, hostId, vaultId, resolved, missingLogin }]
  const build = { ...options, context, settings, now, policy: options.policyFor(hops.map((hop) => hop.vaultId)) }
  const spec: ConnectSpec = {
    hops: hops.map((hop) => hopSpec(hop, build)),
    // A host is reached through its jump host as that one is reached, unless it has a proxy setting of its own.
    proxy: proxyOf(resolved.proxy.source.kind === 'default' ? hops[0]!.resolved : resolved),
    connectTimeoutMs: connectTimeoutMs(resolved, settings),
    keepalive: {
      intervalSec: resolved.keepaliveIntervalSec.value ?? 0,
      countMax: resolved.keepaliveCountMax.value ?? settings['ssh.keepaliveCountMax'],
    },
    agentForward: agentForward(build),
    verbose: true,
  }
  const forbidsLegacy = effective(build.policy, 'ssh.legacyAlgorithms', { value: true, set: true })?.value === false
  return { spec, hops: hops.map((hop) => ({ ...hop, expiredKey: expiredKeyOf(hop, context, now), forbidsLegacy })) }
}

/** Adds the settings that the person's ssh config has for a hop. `agentPath` is the agent of those that it has none for. */
export function applyLinked(spec: ConnectSpec, index: number, linked: LinkedConnect, agentPath?: string): void {
  const { auth } = spec.hops[index]!
  if (linked.keys?.length) auth.keys = [...linked.keys, ...(auth.keys ?? [])]
  setAgent(auth, linked, agentPath)
  auth.username ||= linked.defaultUsername ?? ''
  if (index === 0 && !spec.proxy) spec.proxyCommand = linked.proxyCommand
}

/** Lets a hop use the old algorithms that the person's ssh config allows for it. */
export function allowLegacy({ spec, hops }: BuiltSpec, index: number, { legacyAlgorithms }: LinkedConnect): void {
  const hop = spec.hops[index]!
  if (legacyAlgorithms && !hops[index]!.forbidsLegacy) hop.algorithms = { ...hop.algorithms, legacy: true }
}

export function setAgent(auth: AuthSpec, { agentPath, identitiesOnly }: LinkedConnect, usualPath?: string): void {
  auth.useSystemAgent = agentPath !== null
  auth.agentPath = agentPath ?? usualPath
  auth.identitiesOnly = identitiesOnly
}

/**
 * Equal for two connections that lead to the same account of the same machine, or of the jump host with this index. A
 * host's id stays when it is edited, and the same address behind two jump hosts may belong to two machines.
 */
export function routeOf(
  { spec: { hops, proxy, proxyCommand } }: Pick<BuiltSpec, 'spec'>,
  hop = hops.length - 1,
): string {
  const logins = hops
    .slice(0, hop + 1)
    .map(({ endpoint, auth }) => [endpoint.host.toLowerCase(), endpoint.port, auth.username])
  return JSON.stringify([proxy && [proxy.type, proxy.host, proxy.port], proxyCommand, logins])
}

/** The name under which a hop's host key is saved: its address, and the machines on the way there. */
export function hostKeyAliasOf({ hops, proxy, proxyCommand }: ConnectSpec, index: number): string {
  return knownHostVia(
    hops.slice(0, index + 1).map(({ endpoint }) => endpoint),
    { proxy, command: proxyCommand },
  )
}

/** Whether a host leads to where it led before, or its jump host with this index does. */
export function isSameRoute(now: Pick<BuiltSpec, 'spec'>, before: BuiltSpec, hop?: number): boolean {
  const hops = now.spec.hops.map((one, index) => {
    // If the host had no user name, the person has typed one, and the host still has none.
    const isTyped = !before.hops[index]?.resolved.effectiveUsername.value
    const typed = isTyped ? before.spec.hops[index]?.auth.username : undefined
    return { ...one, auth: { ...one.auth, username: one.auth.username || (typed ?? '') } }
  })
  return routeOf({ spec: { ...now.spec, hops } }, hop) === routeOf(before, hop)
}

/** Telnet uses no jump hosts, and its hosts ask for the login in the terminal. */
export function telnetSpec(
  { label, address, ctx: { resolved } }: ResolvedTarget,
  port = resolved.telnetPort.value ?? DEFAULT_TELNET_PORT,
): ConnectSpec {
  const endpoint = { host: normalizeHostAddress(address), port }
  return { hops: [{ label, endpoint, auth: { username: '', allowPrompt: false } }], proxy: proxyOf(resolved) }
}

/** Mosh sends UDP packets directly to the host, so it cannot use jump hosts or proxies. */
export function assertMoshAllowed({ hops, resolved }: ConnectContext, linked?: LinkedConnect | null): void {
  if (hops.length > 0 || resolved.proxy.value || linked?.proxyCommand)
    throw internalError('MOSH_CHAIN_UNSUPPORTED', 'Mosh is not supported through host chains or proxies')
}

function proxyOf({ proxy: { value } }: ResolvedHostConfig): ProxySpec | undefined {
  if (!value) return undefined
  const { type, host, port, username, password } = value
  return { type, host: normalizeHostAddress(host), port, username, password }
}

export function connectTimeoutMs(resolved: ResolvedHostConfig, settings: Settings): number {
  return (resolved.connectTimeoutSec.value ?? settings['ssh.connectTimeoutSec']) * 1000
}

/** The route that the connect screen shows. */
export function planOf({ spec, hops }: BuiltSpec): ConnectPlan {
  const legs = spec.hops.map(({ label, endpoint: { host: address, port }, auth: { username } }, index) => {
    return { label, address, port, username, hostId: hops[index]!.hostId }
  })
  return { hops: legs, proxy: plannedProxy(spec.proxy) }
}

export function plannedProxy(proxy: ProxySpec | undefined): ConnectPlan['proxy'] {
  return proxy && { label: `${proxy.host}:${proxy.port}`, address: proxy.host, port: proxy.port }
}

function hopSpec({ label, address, resolved }: HopMeta, build: Build): HopSpec {
  const { policy, settings, context, agentPath } = build
  const isKeysOnly = effective(policy, 'hosts.keysOnly')?.value === true
  const key = context.keys.find(({ id }) => id === resolved.effectiveKeyId.value)
  const material = key && keyMaterial(key, build)
  return {
    label,
    endpoint: { host: normalizeHostAddress(address), port: resolved.sshPort.value ?? DEFAULT_SSH_PORT },
    auth: {
      username: resolved.effectiveUsername.value ?? '',
      allowPrompt: !isKeysOnly,
      password: (!isKeysOnly && resolved.effectivePassword.value) || undefined,
      keys: material && [material],
      ...(settings['ssh.systemAgent'] && { useSystemAgent: true, agentPath }),
    },
    algorithms: algorithmsOf(resolved, policy),
    knock: knockOf(resolved),
  }
}

function algorithmsOf({ legacyAlgorithms, pqc }: ResolvedHostConfig, policy: EffectivePolicy): HopSpec['algorithms'] {
  const own = { value: legacyAlgorithms.value ?? false, set: legacyAlgorithms.source.kind !== 'default' }
  const legacy = (effective(policy, 'ssh.legacyAlgorithms', own) ?? own).value === true
  return { legacy, pqc: pqc.value ?? undefined }
}

function knockOf({ knockSequence, knockDelayMs }: ResolvedHostConfig): HopSpec['knock'] {
  const ports = parseKnockSequence(knockSequence.value ?? '')
  const delayMs = knockDelayMs.value ?? KNOCK_DELAY_DEFAULT_MS
  return ports ? { ports, ...(delayMs !== KNOCK_DELAY_DEFAULT_MS && { delayMs }) } : undefined
}

function keyMaterial(key: SshKey, { context, passphrases, now }: Build): KeyMaterial | undefined {
  const { id: keyRef, label: name, privateKey, publicKey, hardware } = key
  const certificates = pickCertificates(context.certificates, keyRef, now)
  if (key.keyType === 'hardware') {
    const hardwareKeyId = hardware?.sk ? undefined : hardware?.handle
    return hardwareKeyId ? { keyRef, privateKey: '', hardwareKeyId, certificates } : undefined
  }
  if (!privateKey) return undefined
  const passphrase = key.encrypted ? (key.passphrase ?? passphrases.get(keyRef)) : undefined
  return { keyRef, name, privateKey, publicKey, passphrase, certificates, ...(key.ca && { noForward: true }) }
}

/** Each is a login attempt, and servers allow six. The second helps if the clock is wrong just after a renewal. */
const CERTIFICATES_MAX = 2

/** Those that are valid now or were last. This computer's clock may be wrong, so only the server decides. */
function pickCertificates(certificates: readonly Certificate[], keyId: string, now: number): string[] | undefined {
  const endOf = ({ validBefore }: Certificate): number => validBefore || Number.MAX_SAFE_INTEGER
  const offBy = (one: Certificate): number => Math.max(one.validAfter - now, now - endOf(one), 0)
  const own = certificates.filter((one) => one.keyId === keyId && one.certType === 'user')
  if (own.length === 0) return undefined
  return own
    .sort((a, b) => offBy(a) - offBy(b) || endOf(b) - endOf(a))
    .slice(0, CERTIFICATES_MAX)
    .map(({ certificate }) => certificate)
}

function expiredKeyOf({ resolved }: ConnectLeg, context: ConnectContext, now: number): string | undefined {
  const key = context.keys.find(({ id }) => id === resolved.effectiveKeyId.value)
  const own = context.certificates.filter(({ keyId, certType }) => keyId === key?.id && certType === 'user')
  return own.length > 0 && own.every(({ validBefore }) => validBefore && validBefore < now) ? key?.label : undefined
}

function agentForward(build: Build): ConnectSpec['agentForward'] {
  const { context, settings, sharedVault, policy } = build
  const { value, source } = context.resolved.agentForwarding
  const wanted = value ?? 'off'
  const allowed = settings['ssh.agentForwarding']
  // Somebody who can change a shared host must not gain access to more keys than this device's setting allows.
  const isCapped = sharedVault && source.kind !== 'default' && forwardsMore(wanted, allowed)
  const own = { value: isCapped ? allowed : wanted, set: true }
  const mode = AgentForwarding.parse((effective(policy, 'ssh.agentForwarding', own) ?? own).value)
  if (mode === 'off') return undefined
  const extraKeys = (mode === 'all-keys' ? context.keys : []).flatMap((key) => {
    const material = key.keyType === 'hardware' || key.ca ? undefined : keyMaterial(key, build)
    return material && (!key.encrypted || material.passphrase !== undefined) ? [material] : []
  })
  return { mode, ...(extraKeys.length > 0 && { extraKeys }) }
}
