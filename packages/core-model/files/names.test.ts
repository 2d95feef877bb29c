/*
 * Checks the cleaning of device names and the naming of archive folders.
 */
import { expect, test } from 'vitest'
import { cleanDeviceName, zipFolderName } from './names.ts'

// A cut at 100 would split the emoji's surrogate pair, so only the 99 letters before it remain.
test.each([
  [' a\u202eb\u200bc\u0007 ', 'abc'],
  ['x'.repeat(150), 'x'.repeat(100)],
  [`${'x'.repeat(99)}😀`, 'x'.repeat(99)],
  [undefined, ''],
])('device name %j is shown as %j', (name, shown) => expect(cleanDeviceName(name)).toBe(shown))

test('folder names in an archive are valid and unique', () => {
  const taken = new Set<string>()
  const labels = ['web/01', '..hidden', 'CON', 'com1.txt', 'com10', ' ', 'a. .', 'web', 'web', 'WEB', '..']
  const names = labels.map((label) => {
    const name = zipFolderName(label, taken)
    // `zipFolderName` only reads the set and compares in lower case, so its caller must add names
    // that way.
    taken.add(name.toLowerCase())
    return name
  })
  const expected = ['web_01', '_hidden', '_CON', '_com1.txt', 'com10', 'host', 'a', 'web', 'web (2)', 'WEB (3)', '_']
  expect(names).toEqual(expected)
})
