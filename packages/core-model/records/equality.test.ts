/*
 * Tests the keys that tell whether two records with different ids are the same in substance. Two
 * libraries are built alike but with new ids, one of them is changed, and the keys of records from
 * both are compared. What a record refers to counts as well, so a change far from the compared
 * record must still show in its key.
 */
import { expect, test } from 'vitest'
import { newId } from '../ids.ts'
import type { Entity } from './entities.ts'
import { equalityKeys } from './equality.ts'
import { groupIn, hostIn, identityIn, keyIn, ruleFor, snippetIn, tagIn } from '../../../test/profile/records.ts'

/** A host with all that it can refer to, as each computer has it after the same import. */
function library() {
  // Each call makes a new vault and new records, so the two libraries have no id in common.
  const vault = { id: newId() }
  const customer = groupIn(vault, { name: 'customer' })
  const group = groupIn(vault, { parentGroupId: customer.id })
  const key = keyIn(vault)
  const identity = identityIn(vault, { keyId: key.id })
  const tag = tagIn(vault, 'prod')
  const gate = hostIn(vault, { label: 'gate', config: { identityId: identity.id } })
  const config = { hostChain: [gate.id], keyId: key.id }
  const host = hostIn(vault, { parentGroupId: group.id, tagIds: [tag.id], config })
  return { customer, group, key, identity, tag, gate, host, rule: ruleFor(host) }
}
type Library = ReturnType<typeof library>

const keysOf = (...libraries: Library[]) => {
  // One lookup covers both libraries, because the compared keys come from the same function.
  const records = new Map(libraries.flatMap((each) => Object.values<Entity>(each)).map((each) => [each.id, each]))
  return equalityKeys((id) => records.get(id))
}

// Only the forwarding rules are compared, although none of the changes touches them. The name of
// the customer, for example, has to reach the key through the host, its group and the group above.
test.each<[string, (other: Library) => void, isEqual: boolean]>([
  ['the same import', () => {}, true],
  ['what a connection has noted', ({ host }) => Object.assign(host, { osId: 'debian', updatedAt: 5 }), true],
  ['a note', ({ host }) => Object.assign(host, { notes: 'rack 4' }), false],
  ['a password', ({ host }) => Object.assign(host.config, { password: 'hunter2' }), false],
  ['the private half of its key', ({ key }) => Object.assign(key, { privateKey: 'other' }), false],
  ['the group above its group', ({ customer }) => Object.assign(customer, { name: 'other' }), false],
  ['the login at its jump host', ({ identity }) => Object.assign(identity, { username: 'ann' }), false],
  ['the name of its tag', ({ tag }) => Object.assign(tag, { name: 'test' }), false],
  ['a key that is gone', ({ host }) => Object.assign(host.config, { keyId: newId() }), false],
])('two forwarding rules of hosts that differ by %s', (_, change, isEqual) => {
  const [one, other] = [library(), library()]
  change(other)
  const keyOf = keysOf(one, other)
  expect(keyOf(one.rule) === keyOf(other.rule)).toBe(isEqual)
})

test('in doubt, there are two: a reference into another vault, and one that leads back', () => {
  const [one, other] = [library(), library()]
  // Both hosts now name the same key record. It is in the vault of the first host but not in that
  // of the second, so even the same id does not make them equal.
  for (const { host } of [one, other]) host.config.keyId = one.key.id
  expect(keysOf(one, other)(one.host)).not.toBe(keysOf(one, other)(other.host))

  const vault = { id: newId() }
  // The snippet starts with the host and also targets it, so following the references would never
  // end by itself.
  const circle = () => {
    const snippet = snippetIn(vault)
    const host = hostIn(vault, { config: { startupSnippetId: snippet.id } })
    snippet.targetHostIds.push(host.id)
    return [snippet, host] as const
  }
  const circles = [circle(), circle()]
  const records = new Map(circles.flat().map((each) => [each.id, each]))
  const keyOf = equalityKeys((id) => records.get(id))
  // Four different keys mean that no record in either circle is taken for another.
  expect(new Set(circles.flat().map(keyOf)).size).toBe(4)
})

test('hosts behind a jump host are two if its password is known only as its own id', () => {
  const [one, other] = [library(), library()]
  const records = new Map([one, other].flatMap((each) => Object.values<Entity>(each)).map((each) => [each.id, each]))
  // The second function returns the id of the record it is given, which differs between the
  // libraries. Without it, the first row of the table above finds the same two libraries equal.
  const keyOf = equalityKeys(
    (id) => records.get(id),
    ({ id }) => id,
  )
  expect(keyOf(one.host)).not.toBe(keyOf(other.host))
})
