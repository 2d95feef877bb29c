/*
 * Turns a host with its resolved settings into a flat record of plain values, so that two states
 * of it can be compared field by field. The work has two steps: `sourcesOf` loads the records
 * involved into a map, and `teamHostProfile` then builds the profile from that map without reading
 * the store. A record that the first step did not find therefore counts as absent in the second.
 * The guard compares the result with the approved profile and formats the fields that differ with
 * `shown`, which takes names from such a map too.
 */
import { canonicalJson } from '#core-model/canonical-json'
import type { Entity } from '#core-model/records/entities'
import { recordName } from '#core-model/records/record-name'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import type { Host, KnownHost } from '#core-model/hosts/hosts'
import { loginPlaceOf } from '#core-model/hosts/login-place'
import { formatKnockSequence, KNOCK_DELAY_DEFAULT_MS, parseKnockSequence } from '#core-model/hosts/knock'
import { hostPatternMatches } from '#core-model/hosts/known-hosts'
import type { TeamHostField } from '#core-model/connect/prompts'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import { mapSecrets, RESOLVED_SECRETS, SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import { APPROVED_SECRETS } from '#core-model/records/record-fields'
import { textHash } from '#core-model/records/stamps'
import { WAKE_DEFAULT_ADDRESS, WAKE_DEFAULT_PORT } from '#core-model/hosts/wake'
import type { ProfileValue } from '#services/approvals/approvals'
import { groupsAbove } from '#services/approvals/forwards'
import type { SessionDeps } from './ports.ts'
import { DEFAULT_SSH_PORT } from './spec.ts'

/**
 * Everything that determines where a connection to a host leads and what it does there, except for its logins. Of other
 * secrets it has a hash.
 */
export type TeamHostProfile = Record<TeamHostField, ProfileValue>
/**
 * Keyed by id, so a record that is reached in more than one way is held once. The kinds are mixed,
 * so code that needs one kind has to check `type` first.
 */
export type Sources = ReadonlyMap<string, Entity>

/** The records that a host's profile is built from, by id. */
export async function sourcesOf(
  { entities }: Pick<SessionDeps, 'entities'>,
  host: Host,
  resolved: ResolvedHostConfig,
): Promise<Sources> {
  const sources = new Map<string, Entity>([[host.id, host]])
  for (const group of await groupsAbove(entities, host)) sources.set(group.id, group)
  const { hostChain, startupSnippetId, identityId, keyId } = resolved
  for (const id of hostChain.value ?? []) {
    const jump = await entities.find('host', id, host.vaultId)
    if (jump) sources.set(id, jump)
  }
  // Unset ids and records that are not found are skipped. For a snippet, the profile then has “?”
  // in place of the hash.
  for (const id of [startupSnippetId.value, identityId.value, keyId.value]) {
    const record = id === null ? undefined : await entities.get(id)
    if (record) sources.set(record.id, record)
  }
  // Has to come after the loop over the chain, because `jumpsOf` finds the jump hosts in
  // `sources`. Each machine is matched against the known hosts of its own vault.
  for (const machine of [{ host, port: resolved.sshPort.value }, ...jumpsOf(resolved, sources)]) {
    const known = await entities.list('known_host', machine.host.vaultId)
    for (const record of keysOf(machine, known)) sources.set(record.id, record)
  }
  return sources
}

/**
 * Unset settings get a fixed value here, so that leaving one out and setting its default compare
 * as equal: `pqc` is true for both undefined and true, and `telnetPort` is 23 for both undefined
 * and 23. Changing such a fallback would make approved profiles differ although nobody edited the
 * host.
 */
export function teamHostProfile(host: Host, resolved: ResolvedHostConfig, sources: Sources): TeamHostProfile {
  // Secrets are hashed before `valueOf` can read them, so a changed secret still changes the
  // profile without its text being in there. An empty or null secret stays as it is.
  const open = mapSecrets(resolved, RESOLVED_SECRETS, (secret) => secret && textHash(secret))
  const valueOf = <Field extends Exclude<keyof ResolvedHostConfig, 'missingRefs'>>(
    field: Field,
  ): ResolvedHostConfig[Field]['value'] => open[field].value
  const env = valueOf('env') ?? {}
  const snippetId = valueOf('startupSnippetId')
  const snippet = sources.get(snippetId ?? '')
  const mac = valueOf('wakeMac')
  const knocks = valueOf('knockSequence')
  const place = loginPlaceOf(host, resolved, sources)
  // The map holds the known hosts of the target and of its jump hosts together, so they are
  // matched again for each machine.
  const keyTexts = (machine: Machine): string[] => keysOf(machine, [...sources.values()]).map(keyText)
  // The snippet's hash is part of its value because its script can change under the same id. Both
  // lists of known hosts are sorted, so the order in which records were loaded is not taken for a
  // change.
  return {
    ...place,
    agentForwarding: valueOf('agentForwarding') ?? 'off',
    credentialsFromPersonal: valueOf('credentialsFromPersonal') === true,
    username: valueOf('effectiveUsername'),
    startupCommand: valueOf('startupCommand') || null,
    startupSnippet: snippetId && `${snippetId}:${snippet?.type === 'snippet' ? textHash(snippet.script) : '?'}`,
    env: Object.keys(env).length > 0 ? canonicalJson(env) : null,
    recordSessions: valueOf('recordSessions') === true,
    recordInput: valueOf('recordInput') === true,
    legacyAlgorithms: valueOf('legacyAlgorithms') === true,
    pqc: valueOf('pqc') !== false,
    moshServerCommand: valueOf('moshServerCommand') || null,
    telnetPort: valueOf('telnetPort') ?? 23,
    identityId: valueOf('identityId'),
    keyId: valueOf('keyId'),
    moshEnabled: valueOf('moshEnabled') === true,
    moshPortRange: valueOf('moshPortRange') || null,
    tmuxAttach: valueOf('tmuxAttach') === true,
    tmuxSession: valueOf('tmuxSession') || null,
    shellIntegration: valueOf('shellIntegration') === true,
    autocompleteHostLookup: valueOf('autocompleteHostLookup') === true,
    metricsStrip: valueOf('metricsStrip') === true,
    sessionLogging: valueOf('sessionLogging') !== false,
    wake:
      mac && `${mac} → ${valueOf('wakeAddress') ?? WAKE_DEFAULT_ADDRESS}:${valueOf('wakePort') ?? WAKE_DEFAULT_PORT}`,
    wakeBeforeConnect: valueOf('wakeBeforeConnect') === true,
    knock:
      knocks &&
      `${formatKnockSequence(parseKnockSequence(knocks) ?? [])} (${valueOf('knockDelayMs') ?? KNOCK_DELAY_DEFAULT_MS} ms)`,
    knownHosts: keyTexts({ host, port: place.port }).sort(),
    chainKnownHosts: jumpsOf(resolved, sources)
      .flatMap((jump) => keyTexts(jump).map((text) => `${jump.host.address}: ${text}`))
      .sort(),
  }
}

/** Formats a value of a profile for display, with names in place of ids. */
export function shown(field: TeamHostField, value: ProfileValue, records: Sources): string {
  // The profile has only a hash of these. If a secret was replaced by another, the texts before
  // and after are the same placeholder, and only the listed field tells of the change.
  if (APPROVED_SECRETS.has(field)) return value ? SECRET_PLACEHOLDER : ''
  if (Array.isArray(value)) {
    if (field !== 'chain') return value.join(', ')
    return value
      .map((entry) => splitAt(entry, '@'))
      .map(([id, address]) => `${recordName(records.get(id)) ?? id} (${address})`)
      .join(' → ')
  }
  const text = String(value ?? '')
  if (text && field === 'startupSnippet') {
    const [id, digest] = splitAt(text, ':')
    return `${recordName(records.get(id)) ?? id} (${digest.slice(0, 12)})`
  }
  // The start of the id tells apart two keys or identities with the same name. Other fields, and
  // ids without a name, are shown in full.
  const name = field === 'identityId' || field === 'keyId' ? recordName(records.get(text)) : undefined
  return name === undefined ? text : `${name} (${text.slice(0, 8)})`
}

/**
 * Also accepts a value from an earlier approval, which may lack the field; that gives an empty
 * list.
 */
export function chainIdsOf(chain: ProfileValue | undefined): string[] {
  return Array.isArray(chain) ? chain.map((entry) => splitAt(entry, '@')[0]) : []
}

interface Machine {
  host: Host
  port: number | null | undefined
}

/**
 * Keeps the order of the chain and leaves out ids for which `sources` has no host.
 */
function jumpsOf({ hostChain }: ResolvedHostConfig, sources: Sources): Machine[] {
  return (hostChain.value ?? []).flatMap((id) => {
    const host = sources.get(id)
    return host?.type === 'host' ? [{ host, port: host.config.sshPort }] : []
  })
}

/**
 * A known host counts only if it is in the machine's own vault and its pattern fits both address
 * and port. An unset port is matched as the default SSH port.
 */
function keysOf({ host, port }: Machine, records: readonly Entity[]): KnownHost[] {
  // The normalized address, which is also used for connecting and for looking up the host key.
  const address = normalizeHostAddress(host.address)
  return records
    .filter((record) => record.type === 'known_host')
    .filter(({ vaultId }) => vaultId === host.vaultId)
    .filter(({ hostPattern }) => hostPatternMatches(hostPattern, address, port ?? DEFAULT_SSH_PORT))
}

/**
 * The marker is included so that a change of it shows even when the key stays the same.
 */
function keyText({ keyType, fingerprintSha256, marker }: KnownHost): string {
  return `${keyType} ${fingerprintSha256}${marker === 'none' ? '' : ` (${marker})`}`
}

/**
 * Splits at the first mark only, so “a@b@c” gives “a” and “b@c”. The mark has to occur in the
 * text: without it, the first part would lose its last character.
 */
function splitAt(text: string, mark: string): [string, string] {
  const at = text.indexOf(mark)
  return [text.slice(0, at), text.slice(at + 1)]
}
