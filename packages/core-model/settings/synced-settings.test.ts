import { expect, test } from 'vitest'
import { newId } from '../ids.ts'
import { SETTINGS_META, SYNCED_SETTING_KEYS, SyncedSettingsPatch, TeamChainHeads } from './synced-settings.ts'

test('a patch holds only what another device set, in the form this one can use', () => {
  expect(SyncedSettingsPatch.parse({ language: 'de' })).toEqual({})
  expect(SyncedSettingsPatch.parse({ fontSize: 13.6, shortcuts: { 'newer.action': 'F2', 'tab.new': 5 } })).toEqual({
    fontSize: 14,
    shortcuts: { 'newer.action': 'F2' },
  })
  expect(SyncedSettingsPatch.safeParse({ fontSize: '14' }).success).toBe(false)
})

test('what belongs to this device is not synchronised', () => {
  expect(SETTINGS_META.size).toBe(105)
  expect(SYNCED_SETTING_KEYS).toHaveLength(44)
  expect(SETTINGS_META.get('shortcuts')).toEqual({ synced: true })
  expect(SETTINGS_META.get('security.appLock')).toEqual({ synced: false })
  expect(SETTINGS_META.has('toString')).toBe(false)
})

test.each([
  [{ epoch: 1, hash: 'a'.repeat(64) }, true],
  [{ epoch: 0, hash: 'a'.repeat(64) }, false],
  [{ epoch: 1, hash: 'A'.repeat(64) }, false],
])('the team head %j is accepted: %s', (head, accepted) => {
  expect(TeamChainHeads.safeParse({ [newId()]: head }).success).toBe(accepted)
})
