/*
 * Checks browsing, grouping, tag sections, line layout, dropped ids, shortened paths and initials
 * against small inputs. One shared library of five hosts, two nested groups and two tags serves
 * the browsing and layout tests, so a change to a host there shifts the expected strings of
 * several cases. Tests that need another shape build their own records in the same vault.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import { groupIn, hostIn, tagIn } from '../../../../../test/profile/records.ts'
import { shortPath } from '../../../state/ssh-config-link.ts'
import { HOST_DRAG_MIME, readHostDrop } from '../browser/host-drag.ts'
import { layOut } from '../browser/lines.ts'
import { presenceInitials } from '../detail/presence.tsx'
import { type BrowseInput, browse, libraryOf } from './browse.ts'
import { groupPath, hostsBelow, indexGroups } from './groups.ts'

const vault = { id: newId() }
const [web, db] = [tagIn(vault, 'web'), tagIn(vault, 'db')]
const prod = groupIn(vault, { name: 'Prod' })
const edge = groupIn(vault, { name: 'Edge', parentGroupId: prod.id })
/**
 * The third host points to a group and a tag that do not exist, so it must turn up at the top
 * level and count as untagged. All hosts share one address, which leaves the labels, groups and
 * tags to tell them apart.
 */
const hosts = [
  hostIn(vault, { label: 'node 10', createdAt: 1, tagIds: [web.id, db.id] }),
  hostIn(vault, { label: 'Node 9', createdAt: 3, tagIds: [web.id] }),
  hostIn(vault, { label: 'a lost node', createdAt: 2, parentGroupId: newId(), tagIds: [newId()] }),
  hostIn(vault, { label: 'cache', parentGroupId: prod.id, tagIds: [db.id] }),
  hostIn(vault, { label: 'node', parentGroupId: edge.id }),
].map((host) => ({ ...host, address: '10.0.0.1' }))
/**
 * Edge is passed before its parent Prod, so the result must not depend on parents coming first.
 */
const library = libraryOf(hosts, [edge, prod], [web, db], ({ address }) => address)
const lastUsed = new Map([
  [hosts[2]!.id, 9],
  [hosts[1]!.id, 5],
])
/**
 * The default query is a single space, which has to behave like no search: the first case still
 * gets the folder view.
 */
const browsed = (input: Partial<BrowseInput>, from = library) =>
  browse(from, {
    query: ' ',
    tagIds: [],
    tagMatch: 'all',
    sort: 'az',
    lastUsed,
    openGroupId: null,
    groupByTag: false,
    ...input,
  })

// Prod counts 2 because cache is in it and node is in Edge below it. By creation, the times 3, 2
// and 1 give Node 9, a lost node, node 10. Grouped by tag, node 10 has both tags and goes under
// db, which sorts before web.
test.each<[string, Partial<BrowseInput>, string]>([
  ['the top level holds the hosts of a lost group', {}, 'Prod (2), a lost node, Node 9, node 10'],
  ['a folder', { openGroupId: prod.id }, 'Edge (1), cache'],
  ['a folder that is gone', { openGroupId: newId(), sort: 'created' }, 'Prod (2), Node 9, a lost node, node 10'],
  ['by last use', { sort: 'last-used' }, 'Prod (2), a lost node, Node 9, node 10'],
  [
    'a search of all folders, best match first',
    { query: 'node', openGroupId: edge.id },
    'node, Node 9, node 10, a lost node',
  ],
  ['the order decides between equal matches', { query: 'node', sort: 'created' }, 'node, Node 9, node 10, a lost node'],
  ['a group is found, and its hosts by its name', { query: 'edge prod' }, 'Edge (1), node'],
  ['all tags', { tagIds: [web.id, db.id] }, 'node 10'],
  ['any tag', { tagIds: [web.id, db.id], tagMatch: 'any' }, 'cache, Node 9, node 10'],
  ['under the first tag by name, once', { groupByTag: true }, 'Prod (2), node 10, Node 9, a lost node'],
])('browsing: %s', (_name, input, shown) => {
  const result = browsed(input)
  const folders = result.folders.map(({ group, hostCount }) => `${group.name} (${hostCount})`)
  expect([...folders, ...result.hosts.map(({ label }) => label)].join(', ')).toBe(shown)
})

test('a found group is left out if a host matches better', () => {
  const named = hostIn(vault, { label: 'prod-edge-1' })
  const from = libraryOf([named], [edge, prod], [], ({ address }) => address)
  const found = (query: string) => browsed({ query }, from).folders.map(({ group }) => group.name)
  expect([found('edge'), found('prod edge')]).toEqual([['Edge'], []])
})

// Walking up from c gives a, b and a again, so c loses its parent although it is not part of the
// cycle itself.
test('groups in a cycle, and those below them, are shown at the top level', () => {
  const a = groupIn(vault, { name: 'a' })
  const b = groupIn(vault, { name: 'b', parentGroupId: a.id })
  const c = groupIn(vault, { name: 'c', parentGroupId: a.id })
  const index = indexGroups([{ ...a, parentGroupId: b.id }, b, c, prod, edge])
  expect([a, b, c, edge].map(({ id }) => groupPath(id, index))).toEqual(['a', 'b', 'c', 'Prod › Edge'])
  expect(hostsBelow(prod.id, hosts, index).map(({ label }) => label)).toEqual(['cache', 'node'])
})

test.each([
  [false, 2, ['0+1', 'hosts', '1+2', '3+1'], [0, 2, 2, 3]],
  [true, 3, ['0+1', 'db', '1+1', 'web', '2+1', '', '3+1'], [0, 2, 4, 6]],
])('the lines when grouped by tag: %s, with %i cards each', (groupByTag, columns, shown, lineOfEach) => {
  const lines = layOut(browsed({ groupByTag }), columns, true)
  const texts = Array.from({ length: lines.length }, (_, at) => lines.at(at)!).map((line) => {
    if ('start' in line) return `${line.start}+${line.count}`
    return line.caption === 'hosts' ? 'hosts' : line.caption.name
  })
  expect([texts, [0, 1, 2, 3].map(lines.lineOfEntry)]).toEqual([shown, lineOfEach])
})

test.each([
  ['[1,"a"]', ['a']],
  ['{"0":"a"}', []],
  ['a', []],
])('dropping %s gives the ids %j', (text, ids) => {
  const data = new DataTransfer()
  data.setData(HOST_DRAG_MIME, text)
  expect(readHostDrop(data)).toEqual(ids)
})

// The second case shows that sharing the first letters of the home folder is not enough: the match
// must end at a separator.
test.each([
  ['/home/al/.ssh/config', '/home/al/.ssh/work', '~/.ssh/work'],
  ['/home/al/.ssh/config', '/home/alice/x', '/home/alice/x'],
  ['C:\\Users\\al\\.ssh\\config', 'C:\\Users\\al\\.ssh\\work', '~\\.ssh\\work'],
])('with the config at %s, %s is shown as %s', (path, file, shown) => expect(shortPath({ path }, file)).toBe(shown))

// The second name starts with a character of two UTF-16 units, which must not be cut in half.
test.each([
  ['ann.marie_lee@example.com', 'AL'],
  ['𠮷田', '𠮷'],
  [' @home', '?'],
])('the initials of "%s" are %s', (name, initials) => expect(presenceInitials(name)).toBe(initials))
