/*
 * Checks the table of default shortcuts for conflicts, and follows a person's overrides through
 * splitting, storage and merging with the defaults of a platform. The last test covers the
 * cleaning of stored maps.
 */
import { expect, test } from 'vitest'
import {
  MAC_SHORTCUTS,
  PC_SHORTCUTS,
  effectiveShortcuts,
  splitShortcutOverrides,
  tolerantShortcuts,
} from './shortcuts.ts'

test('no two actions have the same default shortcut', () => {
  for (const shortcuts of [PC_SHORTCUTS, MAC_SHORTCUTS]) {
    // Actions without a default all have an empty string, which would otherwise count as a
    // duplicate.
    const keys = Object.values(shortcuts).filter((key) => key !== '')
    expect(new Set(keys).size).toBe(keys.length)
  }
})

test('overrides are stored in two settings, and the one on the device wins', () => {
  const overrides = { 'nav.hosts': 'Alt+9', 'tab.new': '', 'newer.action': 'Ctrl+J', 'tab.close': undefined }
  const settings = splitShortcutOverrides(overrides)
  expect(settings).toEqual({
    shortcuts: { 'tab.new': '', 'newer.action': 'Ctrl+J' },
    shortcutsLocal: { 'nav.hosts': 'Alt+9' },
  })
  // Puts a local action into the synced map as well, with another key, to show which of the two
  // wins.
  const older = { ...settings, shortcuts: { ...settings.shortcuts, 'nav.hosts': 'Alt+0' } }
  expect(effectiveShortcuts(older, 'darwin')).toEqual({
    ...MAC_SHORTCUTS,
    'tab.new': '',
    'newer.action': 'Ctrl+J',
    'nav.hosts': 'Alt+9',
  })
})

test('invalid entries of a stored map are removed; anything that is not a map is left for the schema to refuse', () => {
  // `toString` exists on every plain object, so it would pass as a known action if ids were looked
  // up in one.
  const stored = { 'tab.new': 'Ctrl+N', 'tab.close': 'x'.repeat(65), 'tab.next': 5, toString: 'Ctrl+J' }
  expect(tolerantShortcuts(true)(stored)).toEqual({ 'tab.new': 'Ctrl+N' })
  expect(Object.keys(Object(tolerantShortcuts(false)(stored)))).toEqual(['tab.new', 'toString'])
  expect(tolerantShortcuts(true)(null)).toBeNull()
  expect(tolerantShortcuts(true)(['Ctrl+N'])).toEqual(['Ctrl+N'])
})
