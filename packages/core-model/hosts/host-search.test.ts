import { expect, test } from 'vitest'
import { searchHosts } from './host-search.ts'

const host = (label: string, address = 'a.example.com', username?: string, tagIds: string[] = []) => ({
  vaultId: 'v',
  label,
  address,
  tagIds,
  config: { ...(username !== undefined && { username }) },
})
const tags = new Map([
  ['t1', { vaultId: 'v', name: 'Production EU' }],
  ['t2', { vaultId: 'v', name: 'db' }],
  ['foreign', { vaultId: 'other', name: 'web' }],
])
const hosts = [
  host('İZMİR', 'İİ.org'),
  host('new-web-1'),
  host('Web 10', '10.0.0.7', 'deploy'),
  host('web', 'web.example.com'),
  host('web-prod-0012'),
  host('mail', 'mx.example.com', 'root', ['t1', 't2', 'gone', 'foreign']),
  host('ÜBUNG'),
]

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
  // Abbreviations are used only if no host contains the query as typed.
  ['wp12', ['web-prod-0012']],
  ['web10', ['Web 10']],
  ['wb', []],
  ['mailmx', []],
  ['nothing', []],
])('%s', (query, labels) => {
  expect(searchHosts(query, hosts, tags).map(({ label }) => label)).toEqual(labels)
})
