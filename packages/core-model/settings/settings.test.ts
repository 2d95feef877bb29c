/*
 * Covers how settings get their defaults, how stored values that break a limit are replaced,
 * corrected or refused, and what a diagnostics report leaves out. The refusals are checked on the
 * schema itself, because `readSettings` would hide them behind defaults.
 */
import { expect, test } from 'vitest'
import { diagnosticsSettings } from './diagnostics-settings.ts'
import { defaultSettings, readSettings, settingsSchema } from './settings.ts'

test('the defaults are never shared between two records', () => {
  const settings = defaultSettings()
  expect(settings).toMatchObject({
    fontSize: 14,
    'terminal.backgroundOpacity': 30,
    'notifications.quietHours': { enabled: false, from: 1320, to: 420 },
  })
  // A deep copy is needed: the changes below reach into nested objects, which a shallow copy would
  // share and therefore follow.
  const untouched = structuredClone(settings)
  settings.keywordHighlight.rules.push({ regex: 'x', color: 'red' })
  settings.smartHighlight.off.push('ids')
  // Stretches the empty list to one empty slot, which would show in the next record if both used
  // the same array.
  settings.customThemes.length = 1
  settings.shortcuts['tab.new'] = 'F2'
  settings['notifications.quietHours'].from = 0
  expect(defaultSettings()).toEqual(untouched)
})

test('an invalid stored value affects only its own setting', () => {
  // Three kinds of bad input: a value outside its enum, an id that needs at least one character
  // after `custom-`, and `theme`, which is no setting and is dropped without an error.
  const stored = { appTheme: 'sepia', customThemes: [{ id: 'custom-' }], fontSize: 20, 'sftp.trash': false, theme: 1 }
  expect(readSettings(stored)).toEqual({ ...defaultSettings(), fontSize: 20, 'sftp.trash': false })
})

test('some invalid stored values are corrected instead', () => {
  const shortcuts = { 'tab.new': 'Ctrl+N', 'no.action': 'Ctrl+J', 'tab.close': 'x'.repeat(65) }
  for (const controlUrl of [5, 'x'.repeat(2049)])
    expect(settingsSchema.parse({ appAccent: '#ABCDEF', 'tailscale.controlUrl': controlUrl, shortcuts })).toMatchObject(
      {
        appAccent: '#abcdef',
        'tailscale.controlUrl': '',
        shortcuts: { 'tab.new': 'Ctrl+N' },
      },
    )
})

test.each([
  [{ appAccent: '#abc' }],
  [{ 'terminal.backgroundOpacity': 4 }],
  [{ fontSize: 13.6 }],
  [{ 'updater.feedUrl': 'http://feed.example' }],
  [{ 'updater.feedUrl': `https://feed.example/${'x'.repeat(2049)}` }],
  [{ 'policy.personalOptIn': ['x'.repeat(65)] }],
])('%j is refused with the name of its setting', (values) => {
  const issues = settingsSchema.safeParse(values).error?.issues
  // A path begins with the setting's name, so this also proves that no other setting is reported.
  expect(issues?.map(({ path }) => path[0])).toEqual(Object.keys(values))
})

test('diagnostics contain no secrets, and nothing about open sessions', () => {
  const text = diagnosticsSettings({
    ...defaultSettings(),
    'security.appLock': { enabled: true, pinHash: 'argon2id$1', salt: 'salt' },
    'ai.provider': { kind: 'openai', baseUrl: 'https://ai.example', model: 'm', apiKey: 'key-1' },
    lastSftpTabs: [{ hostId: 'h', title: 'Customer' }],
  })
  expect(JSON.parse(text)).toMatchObject({
    'security.appLock': { enabled: true },
    'ai.provider': { model: 'm', apiKey: '[REDACTED]' },
  })
  // Each text is removed by a different step: the lock is reduced to `enabled`, `apiKey` is masked
  // as a secret key, and `lastSftpTabs` is left out as internal state.
  for (const hidden of ['argon2id', 'key-1', 'Customer']) expect(text).not.toContain(hidden)
})
