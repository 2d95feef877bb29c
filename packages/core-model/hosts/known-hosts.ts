import { hmac } from '@noble/hashes/hmac.js'
import { sha1 } from '@noble/hashes/legacy.js'
import { fromB64, toB64, utf8 } from '../bytes.ts'
import { textHash } from '../records/stamps.ts'
import { globMatches } from '../text/glob.ts'
import { bracketAddress } from './host-address.ts'
import type { KnownHost } from './hosts.ts'
import type { ProxySpec } from './proxy.ts'

export type KnownHostMatch =
  | { status: 'match'; entry: KnownHost; caMatch?: true }
  | { status: 'mismatch' | 'revoked'; entry: KnownHost }
  | { status: 'unknown' }

/** `alias` is the name that its keys are saved under, which has the way there. */
export interface KnownMachine {
  host: string
  port: number
  alias: string
}

/**
 * The keys of which a machine has to present one. Behind jump hosts or a proxy, a private address is another machine, so
 * the keys are saved for the way there. As long as there are none, those of the address alone count, as for `ssh`.
 */
export function knownKeysOf(entries: readonly KnownHost[], { host, port, alias }: KnownMachine): KnownHost[] {
  const trusted = entries.filter(({ marker }) => marker === 'none')
  const ofWay = alias.includes(WAY_MARK) ? trusted.filter(({ hostPattern }) => hostPattern === alias) : []
  return ofWay.length > 0 ? ofWay : trusted.filter(({ hostPattern }) => hostPatternMatches(hostPattern, host, port))
}

/**
 * Checks a presented host key against the known hosts. `caPublicKey` is the trusted authority that signed its
 * certificate.
 */
export function matchKnownHost(
  entries: readonly KnownHost[],
  machine: KnownMachine,
  keyType: string,
  keyBlob: string,
  { caPublicKey }: { caPublicKey?: string } = {},
): KnownHostMatch {
  const isPresented = ({ publicKey }: KnownHost) => sameKey(publicKey, keyBlob)
  const isAuthority = ({ publicKey }: KnownHost) => caPublicKey !== undefined && sameKey(publicKey, caPublicKey)

  // A revoked key is refused for every host, whichever hosts its entry names.
  const revoked = entries.find((entry) => entry.marker === 'revoked' && (isPresented(entry) || isAuthority(entry)))
  if (revoked) return { status: 'revoked', entry: revoked }

  const expected = knownKeysOf(entries, machine)
  const known = expected.find(isPresented)
  if (known) return { status: 'match', entry: known }
  const authority = entries.find(
    (entry) =>
      entry.marker === 'cert-authority' &&
      isAuthority(entry) &&
      hostPatternMatches(entry.hostPattern, machine.host, machine.port),
  )
  if (authority) return { status: 'match', entry: authority, caMatch: true }
  const changed = expected.find((entry) => entry.keyType === keyType)
  return changed ? { status: 'mismatch', entry: changed } : { status: 'unknown' }
}

/**
 * Room for a hundred domains. The longest field that can be saved would take 0.16 s at every connection, and a teammate
 * may have saved many. Names without wildcards are compared quickly, however long the list.
 */
const MAX_WILDCARD_LENGTH = 2048

type HmacSha1 = (key: Uint8Array, message: Uint8Array) => Uint8Array
const portableHmac: HmacSha1 = (key, message) => hmac(sha1, key, message)

/**
 * Whether the host field of a known_hosts entry matches a host. The field is either hashed, or a list of patterns,
 * where "!" excludes.
 */
export function hostPatternMatches(
  hostPattern: string,
  host: string,
  port: number,
  hmacSha1: HmacSha1 = portableHmac,
): boolean {
  const name = knownHostPatternFor(host.toLowerCase(), port)
  if (hostPattern.startsWith('|')) return isHashOf(hostPattern, name, hmacSha1)
  if (hostPattern.length > MAX_WILDCARD_LENGTH && hostPattern.includes('*')) return false
  let isCovered = false
  for (const piece of hostPattern.toLowerCase().split(',')) {
    const glob = piece.trim()
    if (glob.startsWith('!')) {
      if (globMatches(glob.slice(1), name)) return false
    } else {
      isCovered ||= glob !== '' && globMatches(glob, name)
    }
  }
  return isCovered
}

/** The host field for an entry that matches exactly this host and port. */
export function knownHostPatternFor(host: string, port: number): string {
  return port === 22 ? host : `[${host}]:${port}`
}

/** No address contains it, and `ssh` takes it as a part of a name. */
const WAY_MARK = '>'

/** The host field for a machine that is reached through others: "gate.example>10.0.0.5". */
export const knownHostBehind = (way: readonly string[], name: string): string =>
  [...way, name].join(WAY_MARK).toLowerCase()

/** The host field for the last of these machines, each of which is reached through the one before. */
export function knownHostVia(
  machines: readonly Omit<KnownMachine, 'alias'>[],
  { proxy, command }: { proxy?: ProxySpec | null | undefined; command?: string | undefined },
): string {
  const way = machines.map(({ host, port }) => knownHostPatternFor(host, port))
  const name = way.pop()!
  if (proxy) way.unshift(knownProxyFor(proxy))
  // It may contain a secret.
  else if (command) way.unshift(`command:${textHash(command).slice(0, 12)}`)
  return knownHostBehind(way, name)
}

/** A proxy on the way. */
export const knownProxyFor = ({ type, host, port }: Pick<ProxySpec, 'type' | 'host' | 'port'>): string =>
  `${type}://${bracketAddress(host)}:${port}`.toLowerCase()

const OWNER = 'host:'

/** The host field for a saved host that is another machine than the others with its address. No other one has its key. */
export const knownHostOf = (hostId: string, alias: string): string => knownHostBehind([OWNER + hostId], alias)

/** The machines on the way, and the name of the last one without them. `hostId` is the only host that has the key. */
export function splitKnownHost(hostPattern: string): { way: string[]; name: string; hostId?: string } {
  const way = hostPattern.split(WAY_MARK)
  const name = way.pop()!
  const hostId = way[0]?.startsWith(OWNER) ? way.shift()!.slice(OWNER.length) : undefined
  return { name, way, ...(hostId && { hostId }) }
}

/** Whether an entry may say something about a machine, whichever way leads there. */
export function isKnownHostAt(hostPattern: string, host: string, port: number): boolean {
  return hostPatternMatches(hostPattern, host, port) || isBehindOthers(hostPattern, host, port)
}

function isBehindOthers(hostPattern: string, host: string, port: number): boolean {
  const { name } = splitKnownHost(hostPattern.toLowerCase())
  return hostPattern.includes(WAY_MARK) && name === knownHostPatternFor(host.toLowerCase(), port)
}

/** Checks a hashed name in the format "|1|salt|hash". */
function isHashOf(hostPattern: string, name: string, hmacSha1: HmacSha1): boolean {
  const [, version, salt = '', hash, ...more] = hostPattern.split('|')
  if (version !== '1' || more.length > 0) return false
  try {
    return hash === toB64(hmacSha1(fromB64(salt), utf8(name)))
  } catch {
    // With an invalid salt, the entry matches no name.
    return false
  }
}

export function sameKey(a: string, b: string): boolean {
  return a === b || bareKey(a) === bareKey(b)
}

/** Files and servers differ in spaces and padding. These must not hide that a key is revoked. */
export function bareKey(text: string): string {
  return text.replace(/[\s=]+/g, '')
}
