/*
 * Checks parent, name and joined child for both separators, roots and drives.
 */
import { expect, test } from 'vitest'
import { basename, joinPath, parentPath } from './paths.ts'

// The backslash counts as separator only in paths without a slash, and a bare 'C:' gets '/'.
test.each([
  ['/a/b/', '/a', 'b', '/a/b/x'],
  ['/a', '/', 'a', '/a/x'],
  ['/', '/', '/', '/x'],
  ['/a/b\\c', '/a', 'b\\c', '/a/b\\c/x'],
  ['name', '/', 'name', 'name/x'],
  ['C:\\a\\b', 'C:\\a', 'b', 'C:\\a\\b\\x'],
  ['C:\\a', 'C:\\', 'a', 'C:\\a\\x'],
  ['C:\\', 'C:\\', 'C:', 'C:\\x'],
  ['C:', 'C:/', 'C:', 'C:/x'],
])('%s has the parent %s, the name %s and the child %s', (path, ...expected) => {
  expect([parentPath(path), basename(path), joinPath(path, 'x')]).toEqual(expected)
})
