/*
 * Generates a large library of linked records by arithmetic on each record's index, without
 * randomness. `makeLibrary` builds keys before identities, and both before groups and hosts,
 * because the later records take ids from the earlier arrays. Where a record refers to one that is
 * not built yet, as a group does to its jump host, `idOf` computes the id from type and index
 * alone. `contextOf` then indexes the result by id for resolving hosts.
 */
import type { Identity, SshKey } from '#core-model/keys/credentials'
import type { Group, Host, Tag } from '#core-model/hosts/hosts'
import type { ResolveContext } from '#core-model/hosts/resolve-host'
import { defaultSettings } from '#core-model/settings/settings'

export interface Library {
  vaultId: string
  groups: Group[]
  hosts: Host[]
  tags: Tag[]
  identities: Identity[]
  keys: SshKey[]
}

const SITES = ['fra', 'lon', 'nyc', 'sin', 'syd', 'gru', 'tyo', 'waw']
const STAGES = ['prod', 'staging', 'dev']
const ROLES = ['web', 'db', 'cache', 'queue', 'build', 'mail', 'metrics', 'files', 'vpn', 'dns']
const SYSTEMS = ['ubuntu', 'debian', 'rhel', 'alpine', 'freebsd', 'windows']
const USERS = ['root', 'admin', 'deploy', 'ubuntu', 'ops']
const FIRST_DAY = Date.UTC(2021, 0, 1)

/**
 * The library of a person with many machines; the same at every call. Groups are nested up to three levels and define a
 * login, a port or a jump host, which is the first host of its group. Most hosts have few settings of their own.
 */
export function makeLibrary(hostCount = 20_000, groupCount = Math.ceil(hostCount / 50)): Library {
  const vaultId = idOf('vault', 0)
  // Creation times are 977 seconds apart, and the update follows 0 to 89 days later. Index 91 is
  // updated one day after its creation.
  const base = <Type extends keyof typeof ID_SPACE>(type: Type, index: number) => {
    const createdAt = FIRST_DAY + index * 977_000
    return { id: idOf(type, index), vaultId, createdAt, updatedAt: createdAt + (index % 90) * 86_400_000, type }
  }

  const keys = count(12, (i): SshKey => ({
    ...base('key', i),
    label: `${at(USERS, i)} ${2021 + (i % 5)}`,
    keyType: i % 3 === 0 ? 'rsa' : 'ed25519',
    bits: i % 3 === 0 ? 4096 : 256,
    privateKey: `private half ${i} `.repeat(i % 3 === 0 ? 200 : 25),
    publicKey: `ssh-ed25519 ${'A'.repeat(68)} key-${i}`,
    fingerprintSha256: `SHA256:${String(i).padStart(43, 'f')}`,
    comment: `key-${i}`,
    encrypted: i % 2 === 0,
    passphrase: null,
    source: 'generated',
  }))
  const identities = count(40, (i): Identity => ({
    ...base('identity', i),
    label: `${at(USERS, i)} at ${at(SITES, i)}`,
    username: at(USERS, i),
    password: i % 4 === 0 ? `password ${i}` : null,
    keyId: i % 4 === 0 ? null : at(keys, i).id,
  }))
  const tags = count(30, (i): Tag => ({
    ...base('tag', i),
    name: i < ROLES.length ? at(ROLES, i) : `team ${i}`,
    color: `#${(i * 549_755).toString(16).padStart(6, '0').slice(-6)}`,
  }))

  // Groups 0 to 7 are at the top, 8 to 79 are inside one of those, and the rest are inside group
  // `i % 80`. Group 95 is in 15, which is in 7.
  const groups = count(groupCount, (i): Group => ({
    ...base('group', i),
    name: i < SITES.length ? at(SITES, i) : `${at(STAGES, i)} ${at(ROLES, i)} ${i}`,
    // Each group except the first few is inside one with a lower number, so that there are no cycles.
    parentGroupId: i < SITES.length ? null : idOf('group', i < 80 ? i % SITES.length : i % 80),
    config: {
      ...(i % 3 === 0 && { identityId: at(identities, i).id }),
      ...(i % 5 === 0 && { sshPort: 2222 }),
      ...(i % 7 === 0 && i < hostCount && { hostChain: [idOf('host', i)] }),
      ...(i % 11 === 0 && { tabColor: 'red', env: { SITE: at(SITES, i) } }),
    },
  }))
  const hosts = count(hostCount, (i): Host => {
    // Such a host is in the group with its own index, whose `hostChain` may name it. The empty
    // chain in its config is there so that it does not jump through itself. Where `i % 100` is 99,
    // hosts 0 and 1 replace that empty chain.
    const isJumpHost = i < groupCount
    const name = `${at(ROLES, i * 7)}-${String(i).padStart(5, '0')}`
    return {
      ...base('host', i),
      label: i % 9 === 0 ? `${name} (${at(SITES, i)})` : name,
      address: i % 4 === 0 ? `10.${i >> 16}.${(i >> 8) & 255}.${i & 255}` : `${name}.${at(SITES, i)}.example.com`,
      parentGroupId: groupCount > 0 && (isJumpHost || i % 20 !== 0) ? idOf('group', i % groupCount) : null,
      tagIds: [...new Set(count(i % 4, (k) => at(tags, i + k * 11).id))],
      notes: i % 10 === 0 ? `Rack ${i % 42}. Ask the ${at(ROLES, i)} team before a restart.` : '',
      config: {
        ...(isJumpHost && { hostChain: [] }),
        ...(i % 6 === 0 && { username: at(USERS, i) }),
        ...(i % 25 === 0 && { keyId: at(keys, i).id, sshPort: 22 }),
        ...(i % 100 === 99 && { hostChain: [idOf('host', 0), idOf('host', 1)] }),
      },
      osId: at(SYSTEMS, i * 5),
      osVersion: `${20 + (i % 6)}.04`,
    }
  })
  return { vaultId, groups, hosts, tags, identities, keys }
}

/** The context to resolve the hosts of a library. */
export function contextOf({ groups, hosts, identities, keys }: Library): ResolveContext {
  return {
    groupsById: byId(groups),
    identitiesById: byId(identities),
    keysById: byId(keys),
    hostsById: byId(hosts),
    defaults: defaultSettings(),
  }
}

/**
 * If two items share an id, the later one wins.
 */
export function byId<Item extends { id: string }>(items: readonly Item[]): Map<string, Item> {
  return new Map(items.map((item) => [item.id, item]))
}

/**
 * Each number must stay a single digit, because `idOf` appends it to `800` to fill a group of
 * four.
 */
const ID_SPACE = { vault: 0, group: 1, host: 2, identity: 3, key: 4, tag: 5 } as const

/**
 * The digit of the type keeps equal indexes of different types apart: host 255 is
 * `01900000-0000-7000-8002-0000000000ff`.
 */
function idOf(type: keyof typeof ID_SPACE, index: number): string {
  return `01900000-0000-7000-800${ID_SPACE[type]}-${index.toString(16).padStart(12, '0')}`
}

/**
 * Wraps around the list, which must not be empty: index 9 of the eight sites is `lon`.
 */
const at = <Item>(items: readonly Item[], index: number): Item => items[index % items.length]!

const count = <Item>(length: number, make: (index: number) => Item): Item[] =>
  Array.from({ length }, (_, index) => make(index))
