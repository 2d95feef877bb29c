/*
 * Checks how a tab's colour is looked up, from the tab itself through its host to the enclosing
 * groups, including chains that end without a colour.
 */
import { expect, test } from 'vitest'
import type { ConfigOverrides } from './host-config.ts'
import { effectiveTabColor, hostTabColor } from './tab-color.ts'

test('a tab has its own colour, its host’s, or that of the nearest group that sets one', () => {
  const level = (parentGroupId: string | null, tabColor?: ConfigOverrides['tabColor']) => ({
    vaultId: 'own',
    parentGroupId,
    config: tabColor ? { tabColor } : {},
  })
  const groups = new Map([
    ['green', level(null, 'green')],
    ['inner', level('green')],
    ['a', level('b')],
    ['b', level('a')],
  ])
  expect(hostTabColor(level('inner'), groups)).toBe('green')
  expect(hostTabColor(level('green', 'none'), groups)).toBeNull()
  // "a" and "b" are each other's parents; the walk stops when it meets "a" again.
  expect(hostTabColor(level('a'), groups)).toBeNull()
  expect(hostTabColor(level('missing'), groups)).toBeNull()
  // The group "green" exists, but a host finds only groups of its own vault.
  expect(hostTabColor({ ...level('green'), vaultId: 'other' }, groups)).toBeNull()
  expect(effectiveTabColor('none', 'red')).toBeNull()
  expect(effectiveTabColor(undefined, 'red')).toBe('red')
})
