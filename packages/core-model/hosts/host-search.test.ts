/*
 * Runs queries against one small set of hosts, groups and tags, and compares the labels or names
 * found, order included. The hosts and the context are shared by all host queries, so the index
 * built for the first one is reused from the cache.
 */
import { expect, test } from 'vitest'
import { groupPathOf, searchGroups, searchHosts } from './host-search.ts'

const host = (
  label: string,
  address = 'a.example.com',
  username = '',
  tagIds: string[] = [],
  parentGroupId: string | null = null,
) => ({ vaultId: 'v', label, address, username, tagIds, parentGroupId })
const group = (name: string, parentGroupId: string | null = null) => ({
  id: name,
  vaultId: 'v',
  name,
  parentGroupId,
})
/**
 * The map keys, not the ids, are what parentGroupId refers to. "loop" is its own parent, so
 * walking upwards has to stop at a group already seen.
 */
const groups = new Map([
  ['all', group('Customers')],
  ['zurich', group('Zürich', 'all')],
  ['loop', group('Łódź', 'loop')],
  ['dmz', group('DMZ', 'zurich')],
])
const tags = new Map([
  ['t1', { vaultId: 'v', name: 'Production EU' }],
  ['t2', { vaultId: 'v', name: 'db' }],
  ['foreign', { vaultId: 'other', name: 'web' }],
])
/**
 * The order matters: "new-web-1" comes before "web", so a result in list order would fail. The
 * last two tag ids of "mail" must add nothing: one has no record, the other belongs to another
 * vault.
 */
const hosts = [
  host('İZMİR', 'İİ.org'),
  host('new-web-1'),
  host('Web 10', '10.0.0.7', 'deploy'),
  host('web', 'web.example.com'),
  host('web-prod-0012'),
  host('mail', 'mx.example.com', 'root', ['t1', 't2', 'gone', 'foreign']),
  host('ÜBUNG'),
  host('edge 3', '10.2.0.1', '', [], 'dmz'),
  host('edge 30', '10.2.0.10', '', [], 'loop'),
  host('10.9.0.11', '10.9.0.11'),
  host('gate', '10.9.0.1', 'ops'),
]
const context = {
  tags,
  groups,
  targetOf: ({ username, address }: (typeof hosts)[number]) => (username ? `${username}@${address}` : address),
}

test.each<[query: string, labels: string[]]>([
  ['  ', hosts.map(({ label }) => label)],
  ['web', ['web', 'Web 10', 'web-prod-0012', 'new-web-1']],
  ['WEB prod', ['web-prod-0012']],
  ['übung', ['ÜBUNG']],
  ['izmir', ['İZMİR']],
  ['org', ['İZMİR']],
  ['10.0', ['Web 10']],
  ['deploy', ['Web 10']],
  ['prod', ['web-prod-0012', 'mail']],
  ['root eu db', ['mail']],
  ['#db', ['mail']],
  ['uebung', []],
  ['ubung', ['ÜBUNG']],
  ['3 ZURICH customers', ['edge 3']],
  ['lodz', ['edge 30']],
  ['edge 3', ['edge 3', 'edge 30']],
  ['10.2.0.1', ['edge 3', 'edge 30']],
  ['10.9.0.1', ['gate', '10.9.0.11']],
  ['deploy@10.0', ['Web 10']],
  // Abbreviations are used only if no host contains the query as typed.
  ['wp12', ['web-prod-0012']],
  ['web10', ['Web 10']],
  ['wb', []],
  ['mailmx', []],
  ['nothing', []],
])('%s', (query, labels) => {
  expect(searchHosts(query, hosts, context).items.map(({ label }) => label)).toEqual(labels)
})

// "DMZ" lies in "Zürich" and is indexed with that name too, but "zurich" must not list it, since
// its own name has no word of the query.
test.each([
  ['zurich', ['Zürich']],
  ['dmz cust', ['DMZ']],
  ['cust', ['Customers']],
  ['dmz nothing', []],
])('the groups for %s', (query, names) => {
  expect(searchGroups(query, groups).items.map(({ name }) => name)).toEqual(names)
})

test('the path of a host names all groups around it, and ends where they contain each other', () => {
  const pathIn = (parentGroupId: string) => groupPathOf({ vaultId: 'v', parentGroupId }, groups)
  expect(['dmz', 'loop', 'gone'].map(pathIn)).toEqual(['Customers › Zürich › DMZ', 'Łódź', undefined])
})
