import { expect, test } from 'vitest'
import { type Machine, pairMachines } from './machine.ts'

const machine = (groups: string, fields: { username?: string; way?: string; port?: number } = {}): Machine => {
  const said = <Value>(value: Value) => ({ value, isInherited: false })
  const { username, way = 'gate', port = 22 } = fields
  const place = { port: said(port), username: said(username), way: said(way) }
  return { name: 'web', address: '10.50.1.1', ...place, groups: groups.split('/').filter(Boolean) }
}
const [ann, bob] = [{ username: 'ann' }, { username: 'bob' }]

test.each<[string, Machine[], saved: Machine[], pairs: (number | undefined)[]]>([
  ['one that was sorted elsewhere', [machine('North')], [machine('Web')], [0]],
  ['none with another user', [machine('', ann)], [machine('', bob)], [undefined]],
  ['none behind another jump host', [machine('')], [machine('', { way: 'other gate' })], [undefined]],
  ['none on another port', [machine('')], [machine('', { port: 2222 })], [undefined]],
  ['one whose user the list does not have', [machine('')], [machine('', ann)], [0]],
  ['of several, the one in the same group', [machine('South')], [machine('North'), machine('South')], [1]],
  [
    'of several, the one further inside the group',
    [machine('South')],
    [machine('Web/North'), machine('Web/South')],
    [1],
  ],
  ['of several in other groups, none', [machine('South')], [machine('Web'), machine('Mail')], [undefined]],
  ['none for two that may be it', [machine('South'), machine('North')], [machine('Web')], [undefined, undefined]],
  ['the one that is left', [machine('South'), machine('North')], [machine('North'), machine('Web')], [1, 0]],
  ['the user before the order', [machine('', ann), machine('')], [machine(''), machine('', ann)], [1, 0]],
  ['each copy of one', [machine('Web'), machine('Web')], [machine('Web'), machine('Web'), machine('Web')], [0, 1]],
])('finds in a library %s', (_, ones, saved, pairs) => {
  const found = pairMachines(ones, saved)
  expect(ones.map((one) => (found.has(one) ? saved.indexOf(found.get(one)!) : undefined))).toEqual(pairs)
})
