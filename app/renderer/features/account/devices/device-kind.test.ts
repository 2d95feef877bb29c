/*
 * Fixes the guesses of deviceKind and the clean-up in platformName with examples of reported
 * platforms and names.
 */
import { expect, test } from 'vitest'
import { deviceKind, platformName } from './device-kind.ts'

// Patterns match whole words, so "Padfone" is a phone and "Notebooks" no laptop. "Tab" on win32 is
// a desktop because tablet names count only on Android and iOS.
test.for([
  ['android', 'Lenovo Tab P11', 'tablet'],
  ['android', 'Pixel 8', 'phone'],
  ['android', 'Padfone', 'phone'],
  ['iPadOS', "Anna's iPad", 'tablet'],
  ['win32', 'Surface Laptop 5', 'laptop'],
  ['win32', 'YOGA 7', 'laptop'],
  ['win32', 'Tab', 'desktop'],
  [' Mac ', 'Studio', 'laptop'],
  ['darwin', 'Mac mini', 'desktop'],
  ['linux', 'Notebooks', 'desktop'],
  [' ', 'ThinkPad X1', 'laptop'],
] as const)('a device of %s called "%s" is a %s', ([platform, name, kind]) => {
  expect(deviceKind({ platform, name })).toBe(kind)
})

test('a platform has its official name, and an unknown one is shown as reported, up to a limit', () => {
  expect([' MAC ', 'ipados', 'freebsd', ' ', 'x'.repeat(80)].map(platformName)).toEqual([
    'macOS',
    'iOS',
    'freebsd',
    '',
    'x'.repeat(64),
  ])
})
