import { redact, sanitizeValue } from '../redaction.ts'
import type { SettingKey, Settings } from './settings.ts'

/** State that the application stores itself, not choices of the person. */
const INTERNAL_SETTINGS: ReadonlySet<string> = new Set<SettingKey>([
  'windowBounds',
  'lastSession',
  'lastSftpPaths',
  'lastSftpTabs',
])

/** The settings for a diagnostics report, without secrets and without the application's own state. */
export function diagnosticsSettings(settings: Settings): string {
  const { enabled } = settings['security.appLock']
  const shown = Object.entries({ ...settings, 'security.appLock': { enabled } })
  const entries = shown.filter(([key]) => !INTERNAL_SETTINGS.has(key))
  return JSON.stringify(sanitizeValue(redact(Object.fromEntries(entries)), false, 0), null, 2)
}
