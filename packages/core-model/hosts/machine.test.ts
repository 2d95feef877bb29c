/*
 * Runs pairMachines over a table of small cases, each with the machines of a file, the saved ones
 * and the expected pairs. A pair is given as the index of the saved machine, in the order of the
 * file, and undefined means that none may be chosen. The rows cover groups, users, ways, ports,
 * order and copies.
 */
import { expect, test } from 'vitest'
import { type Machine, pairMachines } from './machine.ts'

/**
 * Splits the groups at slashes and drops empty parts: 'Web/South' gives two groups, innermost
 * first, and '' gives none. As ownPort is undefined by default, a row must set both port fields to
 * make two ports differ.
 */
const machine = (groups: string, fields: Partial<Machine> = {}): Machine => ({
  port: 22,
  ownPort: undefined,
  username: undefined,
  password: undefined,
  way: 'gate',
  groups: groups.split('/').filter(Boolean),
  isPublic: false,
  ...fields,
})
const [ann, bob, other] = [{ username: 'ann' }, { username: 'bob' }, { way: 'other gate' }]

test.each<[string, inFile: Machine[], saved: Machine[], pairs: (number | undefined)[]]>([
  ['one that was sorted elsewhere', [machine('North')], [machine('Web')], [0]],
  ['one that has another user by now', [machine('', ann)], [machine('Web', bob)], [0]],
  ['one of its group that has another way by now', [machine('North', other)], [machine('North', ann)], [0]],
  ['none of another group with another user', [machine('South', ann)], [machine('North', bob)], [undefined]],
  ['none behind another jump host', [machine('')], [machine('', other)], [undefined]],
  ['one that is behind another jump host by now', [machine('')], [machine('', { ...other, isWayInFile: true })], [0]],
  ['no gateway with another user', [machine('', { ...ann, isGate: true })], [machine('South', bob)], [undefined]],
  ['none on another port', [machine('North')], [machine('North', { port: 2222, ownPort: 2222 })], [undefined]],
  ['one whose user and way the file does not have', [machine('', { way: null })], [machine('Web', ann)], [0]],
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
])('finds for a file %s', (_, inFile, saved, pairs) => {
  const found = pairMachines(inFile, saved)
  // Goes by object identity through has, get and indexOf, so equal copies of a machine still count
  // as different ones.
  expect(inFile.map((one) => (found.has(one) ? saved.indexOf(found.get(one)!) : undefined))).toEqual(pairs)
})
