/*
 * Checks that a patch drops settings that stay on one device, converts sizes and shortcuts, and
 * fills in no defaults. The sync flags and the form of a team head are checked too.
 */
import { expect, test } from 'vitest'
import { newId } from '../ids.ts'
import { SETTINGS_META, SYNCED_SETTING_KEYS, SyncedSettingsPatch, TeamChainHeads } from './synced-settings.ts'

test('a patch has only the values that another device set, converted for this one', () => {
  expect(SyncedSettingsPatch.parse({ language: 'de' })).toEqual({})
  // The size 13.6 becomes 14. The binding that is not a string is dropped without failing the
  // whole patch.
  expect(SyncedSettingsPatch.parse({ fontSize: 13.6, shortcuts: { 'newer.action': 'F2', 'tab.new': 5 } })).toEqual({
    fontSize: 14,
    shortcuts: { 'newer.action': 'F2' },
  })
  // A string is not converted to a number, so the schema refuses it.
  expect(SyncedSettingsPatch.safeParse({ fontSize: '14' }).success).toBe(false)
})

test('device-specific settings are not synced', () => {
  expect(SYNCED_SETTING_KEYS).toContain('shortcuts')
  expect(SYNCED_SETTING_KEYS).not.toContain('security.appLock')
  expect(SETTINGS_META.get('shortcuts')).toEqual({ synced: true })
  expect(SETTINGS_META.get('security.appLock')).toEqual({ synced: false })
  // A Map does not find names inherited from Object.prototype.
  expect(SETTINGS_META.has('toString')).toBe(false)
})

test.each([
  [{ epoch: 1, hash: 'a'.repeat(64) }, true],
  [{ epoch: 0, hash: 'a'.repeat(64) }, false],
  [{ epoch: 1, hash: 'A'.repeat(64) }, false],
])('the team head %j is accepted: %s', (head, accepted) => {
  expect(TeamChainHeads.safeParse({ [newId()]: head }).success).toBe(accepted)
})
