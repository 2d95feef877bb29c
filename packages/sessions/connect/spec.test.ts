/*
 * Checks what a connect sends for given hosts, keys, settings and team policies, and when two
 * connects count as leading to the same machine. The helpers turn a host's config into a context,
 * build the spec from it at a fixed time, and give it either with its hop data or parsed by the
 * RPC schema. Some functions under test change a spec in place, so the tests build a new one for
 * each case.
 */
import { expect, test } from 'vitest'
import type { Entity } from '#core-model/records/entities'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Host } from '#core-model/hosts/hosts'
import type { EffectivePolicy } from '#core-model/policy/policy'
import { type ConnectContext, hostResolver } from '#core-model/hosts/resolve-host'
import { defaultSettings, type Settings } from '#core-model/settings/settings'
import { ConnectSpec } from '#rpc/types'
import { certificateFor, hostIn, keyIn } from '../../../test/profile/records.ts'
import {
  allowLegacy,
  applyLinked,
  type BuildOptions,
  buildConnectSpec,
  hostKeyAliasOf,
  isSameRoute,
  planOf,
  routeOf,
} from './spec.ts'
import { expandConnectContext, quickConnectContext } from './target.ts'

/**
 * All validity times of the certificates below are relative to this clock value.
 */
const NOW = 1000
const vault = { id: 'vault' }
const none = new Map<string, never>()

/**
 * Resolves a host and its direct jump hosts without groups or identities, so that values come only
 * from the host's own config or the defaults. Each id in `hostChain` must be among the records,
 * because a missing one is not caught here. All keys among the records are included, even those
 * that no host uses: forwarding with `all-keys` draws on them.
 */
function contextOf(host: Host, records: Entity[], defaults = defaultSettings()): ConnectContext {
  const resolve = hostResolver({ groupsById: none, identitiesById: none, keysById: none, defaults })
  const hosts = records.filter((record) => record.type === 'host')
  const chain = (host.config.hostChain ?? []).map((id) => hosts.find((other) => other.id === id)!)
  return {
    resolved: resolve(host),
    hops: chain.map((hop) => ({ host: hop, resolved: resolve(hop) })),
    keys: records.filter((record) => record.type === 'key'),
    certificates: records.filter((record) => record.type === 'certificate'),
    personalCredential: null,
  }
}

type Given = Partial<BuildOptions> & { records?: Entity[]; own?: Partial<Settings>; policy?: EffectivePolicy }

/**
 * For tests that need only the spec. Parsing it also checks that what was built fits the RPC
 * schema.
 */
function build(config: ConfigOverrides, given: Given = {}) {
  return ConnectSpec.parse(built(config, given).spec)
}

/**
 * Keeps the data about the hops next to the spec, which `allowLegacy` and `isSameRoute` read. The
 * remaining options are spread last in `given`, so a test can replace the default passphrases or
 * mark the vault as shared.
 */
function built(config: ConfigOverrides, { records = [], own, policy = {}, ...options }: Given = {}) {
  const host = hostIn(vault, { config })
  const settings = { ...defaultSettings(), ...own }
  const given = { passphrases: none, sharedVault: false, policyFor: () => policy, ...options }
  return buildConnectSpec(contextOf(host, records, settings), settings, { ...host, hostId: host.id }, given, NOW)
}

test('only the first jump host adds its own jump hosts, and no host is used twice', async () => {
  const chains = { target: ['a', 'b', 'c'], a: ['c', 'target'], b: ['d'], c: ['e'], d: [], e: [] }
  const hosts = Object.entries(chains).map(([id, hostChain]) => hostIn(vault, { id, config: { hostChain } }))
  const load = async (id: string) => {
    const host = hosts.find((one) => one.id === id)!
    // The key is named after the host that was loaded, so the merged keys show whose contexts were
    // used.
    return contextOf(host, [...hosts, keyIn(vault, { id: `key of ${id}` })])
  }
  const { hops, keys } = await expandConnectContext('target', await load('target'), load)
  // `a` comes first in the chain, so its own chain is followed: `c` goes before `a`, and `e`
  // before `c`. The target inside the chain of `a` is left out, and so is the second `c`. `b` is
  // not first, so `d` does not appear.
  expect(hops.map(({ host }) => host.id)).toEqual(['e', 'c', 'a', 'b'])
  expect(keys.map(({ id }) => id)).toEqual(['key of target', 'key of a', 'key of c'])
})

test('the hops of a quick connection are not saved hosts', () => {
  const quick = { username: '', address: '[::1]', port: 2222, jump: [{ username: 'me', address: 'gate', port: 22 }] }
  const settings = defaultSettings()
  const target = { label: 'six', address: quick.address, hostId: null, vaultId: null }
  const options = { passphrases: none, sharedVault: false, policyFor: () => ({}) }
  const built = buildConnectSpec(quickConnectContext(quick, settings, NOW), settings, target, options, NOW)
  // Neither hop has a host id. The brackets of the IPv6 address are removed in the endpoint, and
  // the empty user name stays empty, so that it can still be asked for.
  expect(planOf(built).hops).toEqual([
    { label: 'me@gate', address: 'gate', port: 22, username: 'me', hostId: null },
    { label: 'six', address: '::1', port: 2222, username: '', hostId: null },
  ])
})

// In a vault of one's own, a host may forward more than the setting says. In a shared one, the
// setting is an upper limit that never raises the host's own choice: `auth-key` stays so under
// `all-keys`. A value locked by a team replaces the result. Mode `off` leaves out `agentForward`
// altogether, hence the undefined.
test.each([
  ['all-keys', 'off', false, undefined, 'all-keys'],
  ['all-keys', 'auth-key', true, undefined, 'auth-key'],
  ['all-keys', 'off', true, undefined, undefined],
  ['auth-key', 'all-keys', true, undefined, 'auth-key'],
  ['all-keys', 'all-keys', false, 'auth-key', 'auth-key'],
] as const)(
  'agent: host %s, setting %s, shared %s, team %s: %s',
  (agentForwarding, setting, sharedVault, locked, mode) => {
    const key = 'ssh.agentForwarding'
    const policy: EffectivePolicy = locked ? { [key]: { key, locked: { value: locked, teams: ['team'] } } } : {}
    expect(build({ agentForwarding }, { own: { [key]: setting }, sharedVault, policy }).agentForward?.mode).toBe(mode)
  },
)

test("a team's policy can forbid old algorithms, whatever the host's settings say", () => {
  const key = 'ssh.legacyAlgorithms'
  const policy: EffectivePolicy = { [key]: { key, locked: { value: false, teams: ['team'] } } }
  const legacyUnder = (given: Given) => build({ legacyAlgorithms: true }, given).hops[0]!.algorithms!.legacy
  expect([legacyUnder({}), legacyUnder({ policy })]).toEqual([true, false])
  // The ssh config is applied after the spec is built, so the policy has to be respected a second
  // time. `allowLegacy` does that through the `forbidsLegacy` mark of the hop.
  const configuredUnder = (given: Given) => {
    const route = built({}, given)
    allowLegacy(route, 0, { legacyAlgorithms: true })
    return route.spec.hops[0]!.algorithms!.legacy
  }
  expect([configuredUnder({}), configuredUnder({ policy })]).toEqual([true, false])
})

test('a forwarded agent has no CA keys, no hardware keys, and no keys that need a passphrase', () => {
  const ca = { maxValiditySec: 60, lastSerial: '0' }
  const records = [
    keyIn(vault, { id: 'authority', ca }),
    keyIn(vault, { id: 'hardware', keyType: 'hardware', hardware: { provider: 'tpm', handle: '1' } }),
    keyIn(vault, { id: 'locked', encrypted: true }),
    keyIn(vault, { id: 'remembered', encrypted: true }),
    keyIn(vault, { id: 'plain' }),
  ]
  // The key `locked` has no entry here. It is left out because nobody could be asked for its
  // passphrase from the forwarded agent's key list alone.
  const passphrases = new Map([['remembered', 'secret']])
  const spec = build({ agentForwarding: 'all-keys', keyId: 'authority' }, { records, passphrases })
  expect(spec.agentForward?.extraKeys).toMatchObject([
    { keyRef: 'remembered', passphrase: 'secret' },
    { keyRef: 'plain' },
  ])
  // The CA key is still used for the login of the host that names it, but it is marked so that it
  // is not forwarded.
  expect(spec.hops[0]!.auth.keys).toMatchObject([{ keyRef: 'authority', noForward: true }])
})

// Certificates are sorted by how far the clock is outside their validity, then by the latest end,
// and two are sent. An end of 0 means no end. In the last case the distances are 9, 8, 7 and 0, so
// 3 and 2 are picked. An end equal to the clock has distance 0.
test.each([
  ['the endless one first', [{ validBefore: 5000 }, { validBefore: 0 }], ['1', '0']],
  ['two of the same length in their order', [{ validBefore: 5000 }, { validBefore: 5000 }], ['0', '1']],
  ['what only the clock says is over, and none for a host', [{ validBefore: NOW }, { certType: 'host' }], ['0']],
  [
    'the two that are closest to the clock',
    [{ validBefore: NOW - 9 }, { validAfter: NOW + 8, validBefore: 0 }, { validAfter: NOW + 7 }, {}],
    ['3', '2'],
  ],
] as const)('of the certificates of a key it sends %s', (_, fields, picked) => {
  const key = keyIn(vault)
  // The text of each certificate is its index, so the expected lists show both choice and order.
  const certificates = fields.map((some, index) => ({ ...certificateFor(key), ...some, certificate: String(index) }))
  const { keys } = build({ keyId: key.id }, { records: [key, ...certificates] }).hops[0]!.auth
  expect(keys![0]!.certificates).toEqual(picked)
})

// The first config changes the host and the second its jump host. Only the address, port, user
// name and proxy of the route count, so a new password makes no difference.
test.each<[string, ConfigOverrides, ConfigOverrides, boolean]>([
  ['another password', { password: 'new' }, {}, true],
  ['another port', { sshPort: 23 }, {}, false],
  ['another user name', { username: 'root' }, {}, false],
  ['no user name any more', { username: null }, {}, false],
  ['another proxy', { proxy: { type: 'http', host: 'proxy', port: 1 } }, {}, false],
  ['no jump host', { hostChain: [] }, {}, false],
  ['a jump host with another port', {}, { sshPort: 23 }, false],
  ['a jump host whose user name is still asked for', {}, { username: null }, true],
  ['a jump host with another user name than was typed', {}, { username: 'root' }, false],
])('whether a host with %s leads to where it led before', (_, change, jumpChange, isSame) => {
  const route = (config: ConfigOverrides, jump: ConfigOverrides) =>
    built(
      { username: 'me', hostChain: ['gate'], ...config },
      { records: [hostIn(vault, { id: 'gate', config: jump })] },
    )
  const before = route({}, {})
  // Stands for a name that was typed during the connect: the spec has it, but the resolved config
  // of the jump host still has none. That difference lets `isSameRoute` fill in the typed name
  // where the host still lacks one. The target had `me` in its config, so removing that name
  // counts as a change.
  before.spec.hops[0]!.auth.username = 'typed'
  expect(isSameRoute(route(change, jumpChange), before)).toBe(isSame)
})

test('the same address behind other proxies is another machine, with its own host keys', () => {
  const proxies = [null, 'a', 'b'].map((host) => host && ({ type: 'http', host, port: 1 } as const))
  const specs = proxies.map((proxy) => build({ proxy: proxy || null }))
  // `build` has no option for a proxy command, since it comes from the ssh config, so it is added
  // to the finished spec.
  const commands = ['nc a %p', 'nc b %p'].map((proxyCommand) => ({ ...build({}), proxyCommand }))
  const all = [...specs, ...commands]
  // These are stored with the keys.
  expect(all.map((spec) => hostKeyAliasOf(spec, 0))).toEqual([
    'web.example.com',
    'http://a:1>web.example.com',
    'http://b:1>web.example.com',
    'command:f9c58fec496d>web.example.com',
    'command:71b55d862dd5>web.example.com',
  ])
  // Address, port and user name are the same in all five, so only the proxy or the command can
  // make the routes differ.
  expect(new Set(all.map((spec) => routeOf({ spec }))).size).toBe(5)
})

test("the keys of a linked ssh config come first and it may exclude those of the agent, but the host's user name and proxy have priority", () => {
  const key = keyIn(vault)
  const proxy = { type: 'http', host: '[::1]', port: 8080 } as const
  const spec = build({ keyId: key.id, username: 'own', proxy }, { records: [key], own: { 'ssh.systemAgent': true } })
  const keys = [{ keyRef: 'file:~/.ssh/id', privateKey: 'text' }]
  // The linked user name fills only an empty one, and the command is taken only if the spec has no
  // proxy. Both are set here, so neither is used. The linked keys are put before the host's own
  // key.
  applyLinked(spec, 0, { defaultUsername: 'local', proxyCommand: 'nc %h %p', identitiesOnly: true, keys })
  expect(spec.hops[0]!.auth).toEqual({
    username: 'own',
    allowPrompt: true,
    useSystemAgent: true,
    identitiesOnly: true,
    keys: [...keys, { keyRef: key.id, name: key.label, privateKey: key.privateKey, publicKey: key.publicKey }],
  })
  expect([spec.proxy?.host, spec.proxyCommand]).toEqual(['::1', undefined])
})
