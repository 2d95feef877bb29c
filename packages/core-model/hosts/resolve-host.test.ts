/*
 * Tests how the settings of a host are resolved from its own configuration, its groups,
 * identities, personal credentials and the defaults. The first four tests use a local helper that
 * puts one host into a chain of groups, in a context with a single identity and no keys. Many
 * expectations name the source along with the value, so a right value from the wrong level fails
 * too. The last test runs a generated library through one shared resolver and through a new one
 * for each host.
 */
import { expect, test } from 'vitest'
import { byId, contextOf, makeLibrary } from '../../../test/profile/library.ts'
import type { PersonalCredential } from '../keys/credentials.ts'
import { Entity } from '../records/entities.ts'
import { INHERITABLE_FIELDS, type ConfigOverrides } from './host-config.ts'
import { hostResolver, type ResolvedHostConfig, resolveHostConfig, type ResolveContext } from './resolve-host.ts'
import { ResolvedHost } from './resolved-host.ts'
import { defaultSettings } from '../settings/settings.ts'

const library = makeLibrary(200, 10)
/**
 * The helper passes no keys, so a login that takes its key from this identity must also report
 * 'identity.keyId' as missing.
 */
const identity = { ...library.identities[0]!, username: 'admin', password: 'secret', keyId: 'no-key' }
const fromIdentity = { kind: 'identity', id: identity.id, name: identity.label }
const plain = { kind: 'default' }

/** Resolves a host within groups with these configurations, nearest first. */
function resolve(config: ConfigOverrides, groups: ConfigOverrides[] = [], more: Partial<ResolveContext> = {}) {
  // The first configuration becomes g0, the parent of the host, and each further one the parent of
  // the one before. Two of them give the chain h, g0, g1, where g1 has no parent.
  const chain = groups.map((own, level) => ({
    ...library.groups[0]!,
    id: `g${level}`,
    name: `Group ${level}`,
    parentGroupId: level + 1 < groups.length ? `g${level + 1}` : null,
    config: own,
  }))
  const host = { ...library.hosts[0]!, id: 'h', label: 'Host', parentGroupId: groups.length > 0 ? 'g0' : null, config }
  return resolveHostConfig(host, {
    groupsById: byId(chain),
    identitiesById: byId([identity]),
    keysById: new Map(),
    defaults: defaultSettings(),
    ...more,
  })
}
const fromHost = { kind: 'host', id: 'h', name: 'Host' }
const fromGroup = (level: number) => ({ kind: 'group', id: `g${level}`, name: `Group ${level}` })

test('a host without settings of its own uses the defaults', () => {
  const resolved = resolve({}, [], { defaults: { ...defaultSettings(), 'ssh.connectTimeoutSec': 99 } })
  expect(resolved.connectTimeoutSec).toEqual({ value: 99, source: plain })
  expect(resolved.effectiveUsername).toEqual({ value: null, source: plain })
  expect(resolved.missingRefs).toEqual([])
  // Collects the fields with another source, so that a failure names them. A field without a
  // default entry would throw here.
  expect(INHERITABLE_FIELDS.filter((field) => resolved[field].source.kind !== 'default')).toEqual([])
})

test('the nearest level that sets a field determines its value, including null', () => {
  const proxy = { type: 'http', host: 'proxy', port: 80 } as const
  const resolved = resolve({ proxy: null, env: { B: '2' } }, [
    { proxy, env: { A: '1' }, username: null },
    { sshPort: 2222, username: 'root' },
  ])
  expect(resolved.proxy).toEqual({ value: null, source: fromHost })
  // Objects are replaced as a whole, not merged, so A from the group is gone.
  expect(resolved.env).toEqual({ value: { B: '2' }, source: fromHost })
  expect(resolved.sshPort).toEqual({ value: 2222, source: fromGroup(1) })
  // Null counts as set, and just undefined lets an outer level through. The null of g0 therefore
  // hides 'root' of g1.
  expect(resolved.effectiveUsername).toEqual({ value: null, source: fromGroup(0) })
})

test('an identity overrides the login of its own and of more distant levels, but not of a nearer one', () => {
  const { id: identityId } = identity
  const login = ({ effectiveUsername, effectivePassword, effectiveKeyId }: ResolvedHostConfig) => [
    effectiveUsername,
    effectivePassword,
    effectiveKeyId,
  ]
  const whole = ['admin', 'secret', 'no-key'].map((value) => ({ value, source: fromIdentity }))

  // The identity beats both the username beside it on the host and the password of the group
  // further out.
  expect(login(resolve({ identityId, username: 'me' }, [{ password: 'x' }]))).toEqual(whole)
  const near = resolve({ username: 'me' }, [{ identityId }])
  // The nearer username replaces one of the three login fields. The password and key still come
  // from the identity of the group.
  expect(login(near)).toEqual([{ value: 'me', source: fromHost }, ...whole.slice(1)])
  expect(near.missingRefs).toEqual([{ field: 'identity.keyId', id: 'no-key' }])
  const none = resolve({ identityId: null }, [{ identityId }])
  // A null identityId loads no identity, but the login that the identity of the group has already
  // filled in stays.
  expect(login(none)).toEqual(whole)
  expect(none.identityId).toEqual({ value: null, source: fromHost })

  const missing = resolve({ identityId: 'gone', username: 'me' })
  // An identity that cannot be found still takes over the login of its level, with nulls, so 'me'
  // is not used.
  expect(login(missing)).toEqual(Array(3).fill({ value: null, source: { kind: 'identity', id: 'gone' } }))
  expect(missing.missingRefs).toEqual([{ field: 'identityId', id: 'gone' }])
})

test('a personal credential replaces the whole saved login, even if it is missing', () => {
  const shared = [{ identityId: identity.id, credentialsFromPersonal: true }]
  const own = (credential: Partial<PersonalCredential> | null) => {
    // A null credential stays null, for a person who has none. Otherwise the tag supplies the
    // common record fields.
    const record = credential && {
      ...library.tags[0]!,
      type: 'personal_credential' as const,
      targetHostId: 'h',
      ...credential,
    }
    // The host has the username 'me' and its group an identity, so either would show up in the
    // result if the saved login were still used.
    const { username, password, identityId, missingRefs } = resolve({ username: 'me' }, shared, {
      personalCredentialFor: () => record,
    })
    return { username, password: password.value, identityId: identityId.value, missingRefs }
  }
  // The empty missingRefs also show that the missing key of the group's identity no longer matters
  // once its login is replaced.
  const nothing = { password: null, identityId: null, missingRefs: [] }
  expect(own(null)).toEqual({ ...nothing, username: { value: null, source: { kind: 'personal' } } })
  expect(own({ id: 'p', username: 'mine' })).toEqual({
    ...nothing,
    username: { value: 'mine', source: { kind: 'personal', id: 'p' } },
  })
  // The credential's own identity supplies the login, so 'admin' wins over 'mine', while the
  // source stays the credential.
  expect(own({ id: 'p', username: 'mine', identityId: identity.id })).toEqual({
    username: { value: 'admin', source: { kind: 'personal', id: 'p' } },
    password: 'secret',
    identityId: identity.id,
    missingRefs: [{ field: 'identity.keyId', id: 'no-key' }],
  })
})

test('missing records are reported once, and do not prevent resolving', () => {
  // Each group is the parent of the other. The walk goes from a to b and stops when it meets a
  // again, which is why a is reported, while the port is still inherited.
  const groups = byId(
    ['a', 'b'].map((id) => ({
      ...library.groups[0]!,
      id,
      parentGroupId: id === 'a' ? 'b' : 'a',
      config: { sshPort: 1 },
    })),
  )
  // The jump host x is listed twice but must be reported once.
  const config = { hostChain: ['x', 'x'], startupSnippetId: 's', keyId: 'k' }
  const context = { groupsById: groups, identitiesById: new Map(), keysById: new Map(), defaults: defaultSettings() }
  const host = { ...library.hosts[0]!, parentGroupId: 'a', config }
  // The maps of hosts and snippets are passed although they are empty, because without a map such
  // references are not checked.
  const circle = resolveHostConfig(host, { ...context, hostsById: new Map(), snippetsById: new Map() })
  expect(circle.sshPort.value).toBe(1)
  expect(circle.missingRefs).toEqual([
    { field: 'parentGroupId', id: 'a' },
    { field: 'keyId', id: 'k' },
    { field: 'startupSnippetId', id: 's' },
    { field: 'hostChain', id: 'x' },
  ])
  expect(resolveHostConfig({ ...host, parentGroupId: 'gone', config: {} }, context).missingRefs).toEqual([
    { field: 'parentGroupId', id: 'gone' },
  ])
})

test('resolving all hosts gives the same results as resolving each alone', () => {
  const { groups, hosts, tags, identities, keys } = library
  // Makes sure that the schema accepts the generated records and leaves them unchanged, before
  // they are used for comparison.
  for (const record of [...groups, ...hosts, ...tags, ...identities, ...keys])
    expect(Entity.parse(record)).toEqual(record)
  const context = contextOf(library)
  // Serves all hosts, so hosts in the same group share cached inherited values, while
  // resolveHostConfig starts with an empty cache each time. A host that altered the shared values
  // would make the two results differ.
  const resolveOne = hostResolver(context)
  for (const host of hosts) {
    const resolved = resolveOne(host)
    expect(resolved).toEqual(resolveHostConfig(host, context))
    expect(resolved.missingRefs).toEqual([])
    // Fails if the schema rejects, drops or changes something that the resolver returns.
    expect(ResolvedHost.parse(resolved)).toEqual(resolved)
  }
})
