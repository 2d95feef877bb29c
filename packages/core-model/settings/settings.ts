/*
 * Defines the application's settings as one schema, from which the types, the defaults and the
 * checks of stored values all follow. `defaultSettings` parses an empty record and lets the schema
 * fill it. `readSettings` parses stored values and, if some are refused, parses once more without
 * them, so that one bad value does not cost the person the rest. A few settings repair themselves
 * inside the schema, with `catch` or `preprocess`, and then never count as refused.
 * `notificationPrefs` reads its values from a record that has already been parsed.
 */
import { z } from 'zod'
import { SshAgentSource } from '../keys/agents.ts'
import { BACKGROUND_BLUR_MAX, BACKGROUND_OPACITY_MIN } from '../appearance/background-limits.ts'
import { TermType } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'
import {
  defaultFontSize,
  FONT_SIZE_MAX,
  FONT_SIZE_MIN,
  LINE_HEIGHT_DEFAULT,
  LINE_HEIGHT_MAX,
  LINE_HEIGHT_MIN,
} from '../appearance/fonts.ts'
import { AgentForwarding } from '../keys/agents.ts'
import { LANGUAGE_CHOICES } from '../i18n/languages.ts'
import {
  NOTIFICATION_RULES_MAX,
  NotificationRule,
  QuietHours,
  type NotificationPrefs,
} from '../notifications/notifications.ts'
import {
  RECORDING_MAX_SIZE_MB,
  RECORDING_RETENTION_DAYS,
  RECORDING_STORAGE_MB,
} from '../terminal/recording-retention.ts'
import {
  AiProviderConfig,
  AppLockConfig,
  CursorStyle,
  CustomTerminalTheme,
  KeywordHighlightRule,
  LastSession,
  SftpTab,
  SmartHighlightConfig,
  WindowBounds,
} from './settings-records.ts'
import { tolerantShortcuts } from './shortcuts.ts'
import { APP_THEME_IDS } from '../appearance/theme-ids.ts'

/**
 * Several settings can share this one schema, because zod's methods return new schemas instead of
 * changing the old one. The default replaces only a missing value: `null` or the text "true" is
 * refused.
 */
const on = z.boolean().default(true)
const off = z.boolean().default(false)
/**
 * Takes the limits as one object, so that a shared pair such as `RECORDING_MAX_SIZE_MB` can be
 * passed as it is. Both ends are included: with 1000 and 100,000, `scrollback` accepts 1000 but
 * refuses 999 and 1000.5.
 */
const whole = ({ min, max }: { min: number; max: number }) => z.int().min(min).max(max)
/**
 * Sets no limit on the length of keys or values. Where `tolerantShortcuts` runs first, bad entries
 * are already gone, so only a value that is not a map can still be refused here.
 */
const texts = z.record(z.string(), z.string())

/**
 * All settings with their limits and defaults. A default that contains a list is created by a function, because
 * otherwise only the outermost level is copied for each record.
 */
export const settingsSchema = z.object({
  appTheme: z.enum(['system', 'light', 'dark']).default('system'),
  appThemeName: z.enum(APP_THEME_IDS).default('velmarch'),
  /** Replaces the theme's own accent colour. */
  appAccent: z
    .string()
    .regex(/^#[0-9a-fA-F]{6}$/)
    .toLowerCase()
    .nullable()
    .default(null),
  language: z.enum(LANGUAGE_CHOICES).default('system'),
  terminalThemeId: z.string().default('match-app'),
  customThemes: z.array(CustomTerminalTheme).max(200).default([]),
  fontFamily: z.string().default('JetBrains Mono'),
  fontSize: whole({ min: FONT_SIZE_MIN, max: FONT_SIZE_MAX }).default(defaultFontSize('desktop')),
  lineHeight: z.number().min(LINE_HEIGHT_MIN).max(LINE_HEIGHT_MAX).default(LINE_HEIGHT_DEFAULT),
  ligatures: off,
  boldText: on,
  boldIsBright: off,
  keepTextReadable: on,
  cursorStyle: CursorStyle.default('block'),
  cursorBlink: on,

  scrollback: whole({ min: 1000, max: 100_000 }).default(10_000),
  bell: z.enum(['visual', 'audible', 'none']).default('visual'),
  copyOnSelect: off,
  rightClick: z.enum(['menu', 'paste']).default('menu'),
  pasteWarning: z.enum(['multiline', 'never']).default('multiline'),
  keywordHighlight: z
    .object({ enabled: z.boolean(), rules: z.array(KeywordHighlightRule) })
    .default(() => ({ enabled: false, rules: [] })),
  smartHighlight: SmartHighlightConfig.default(() => ({ enabled: true, off: [] })),
  autocomplete: on,
  autocompleteHostLookup: on,
  autocompleteTab: z.enum(['suggestions', 'shell']).default('suggestions'),
  aiEnabled: off,
  'ai.previewBeforeSend': on,
  defaultTermType: TermType.default('xterm-256color'),
  /** Null runs the system's default shell. */
  localShellPath: z.string().nullable().default(null),
  optionAsMeta: off,
  wordSeparators: z.string().default(' ()[]{}\'",;:'),

  'ssh.keepaliveIntervalSec': whole({ min: 0, max: 3600 }).default(30),
  'ssh.keepaliveCountMax': whole({ min: 1, max: 100 }).default(3),
  'ssh.connectTimeoutSec': whole({ min: 1, max: 300 }).default(15),
  'ssh.autoReconnect': on,
  'ssh.legacyAlgorithms': off,
  'ssh.pqc': on,
  'ssh.agentForwarding': AgentForwarding.default('off'),
  'ssh.systemAgent': off,
  'ssh.agentSource': SshAgentSource.default('system'),
  'ssh.agentPath': boundedText(4096).nullable().default(null),
  'ssh.hostKeyPolicy': z.enum(['ask', 'strict']).default('ask'),
  'ssh.configLink': off,
  'hosts.reachability': off,
  'links.handleSsh': off,

  'sftp.showHidden': off,
  /** Programs by file extension, including the dot. */
  'sftp.openWith': texts.default({}),
  /** Null asks each time. */
  'sftp.downloadDir': z.string().nullable().default(null),
  'sftp.conflictDefault': z.enum(['ask', 'replace', 'skip', 'keepBoth']).default('ask'),
  'sftp.verifyResumed': on,
  'sftp.unfinishedDays': whole({ min: 0, max: 365 }).default(7),
  'sftp.trash': on,

  'security.appLock': AppLockConfig.default({ enabled: false }),
  'security.autoLockMinutes': whole({ min: 0, max: 1440 }).default(5),
  'security.lockOnSleep': on,
  'security.biometric': off,
  'security.clipboardClearSec': whole({ min: 0, max: 3600 }).default(60),
  /** The teams whose data policies also apply to the person's own data on this device. */
  'policy.personalOptIn': z.array(boundedText(64)).max(64).default([]),

  'background.keepAlive': on,
  'background.wakeLock': on,
  'background.wifiLock': on,
  'background.disconnectAfterMin': whole({ min: 0, max: 1440 }).default(0),

  'terminal.connectScreen': z.enum(['always', 'slow', 'never']).default('always'),
  'terminal.connectPace': z.enum(['full', 'quick', 'off']).default('full'),
  'terminal.localEcho': z.enum(['off', 'auto', 'always']).default('off'),
  'terminal.backgroundOpacity': whole({ min: BACKGROUND_OPACITY_MIN * 100, max: 100 }).default(30),
  'terminal.backgroundBlur': whole({ min: 0, max: BACKGROUND_BLUR_MAX }).default(0),
  'terminal.backgroundInBackups': off,
  'terminal.shakeAction': z.enum(['off', 'up', 'tab', 'escape', 'ctrl-c']).default('off'),
  'terminal.predictiveText': off,
  'terminal.keyboardMode': z.enum(['strict', 'terminal', 'text']).default('text'),
  'background.notificationsAsked': off,
  'security.blockScreenshots': off,

  'security.leakedPasswordCheck': off,
  'updater.enabled': off,
  'updater.feedUrl': z
    .url({ protocol: /^https$/ })
    .max(2048)
    .nullable()
    .default(null),
  'sync.syncCredentials': on,
  'sync.syncLogs': off,
  'team.sharePresence': on,
  'ai.provider': AiProviderConfig.nullable().default(null),

  shortcuts: z.preprocess(tolerantShortcuts(true), texts).default({}),
  'tailscale.controlUrl': boundedText(2048).catch('').default(''),
  shortcutsLocal: z.preprocess(tolerantShortcuts(true), texts).default({}),
  snippetShortcuts: z.preprocess(tolerantShortcuts(false), z.record(boundedText(64), z.string())).default({}),
  hostsSort: z.enum(['az', 'last-used', 'created']).default('az'),
  hostsView: z.enum(['grid', 'list']).default('grid'),
  hostsGroupByTag: off,
  /** If omitted, depends on the platform: "form" on the desktop. */
  'forms.defaultMode': z.enum(['wizard', 'form']).optional(),

  windowBounds: WindowBounds.nullable().default(null),
  lastSession: LastSession.nullable().default(null),
  lastSftpPaths: z
    .record(z.string(), z.object({ local: z.string().optional(), remote: z.string().optional() }))
    .default({}),
  lastSftpTabs: z.array(SftpTab).default([]),

  'logging.byVault': z.record(z.string(), z.boolean()).default({}),
  'recording.maxSizeMb': whole(RECORDING_MAX_SIZE_MB).default(50),
  'recording.retentionDays': whole(RECORDING_RETENTION_DAYS).default(30),
  'recording.storageMb': whole(RECORDING_STORAGE_MB).default(1024),
  'notifications.enabled': on,
  /** Only the kinds that the person has changed. May include kinds that only a newer version knows. */
  'notifications.kinds': z.record(boundedText(64), z.boolean()).default({}),
  'notifications.whenInFront': off,
  'notifications.sound': on,
  'notifications.hideDetails': off,
  'notifications.quietHours': QuietHours.default({ enabled: false, from: 22 * 60, to: 7 * 60 }),
  'notifications.longCommandSec': whole({ min: 1, max: 3600 }).default(10),
  'notifications.quietMin': whole({ min: 1, max: 240 }).default(5),
  'notifications.rules': z.array(NotificationRule).max(NOTIFICATION_RULES_MAX).default([]),
})
/**
 * The type after parsing, in which a setting with a default is always present even if the stored
 * record lacks it. Only `forms.defaultMode` can be missing, because it is optional and has no
 * default.
 */
export type Settings = z.infer<typeof settingsSchema>
/**
 * Lists of setting names typed with this, such as the internal ones in the diagnostics, stop
 * compiling when a setting is renamed or removed.
 */
export type SettingKey = keyof Settings

/**
 * Each call parses anew, so a caller may change the lists and maps in its record without affecting
 * the next one.
 */
export function defaultSettings(): Settings {
  // This throws if any setting refuses to be missing. A new setting therefore needs `.default()`
  // or `.optional()`, also for `readSettings`, which relies on being able to leave settings out.
  return settingsSchema.parse({})
}

/** Parses stored settings. Each invalid value is replaced by the default. */
export function readSettings(stored: Readonly<Record<string, unknown>>): Settings {
  // One pass reports the problems of all settings, not just the first, so a single second attempt
  // is enough. Values that the schema corrects itself cause no issue: a `tailscale.controlUrl` of
  // 5 is already an empty string in the result.
  const parsed = settingsSchema.safeParse(stored)
  if (parsed.success) return parsed.data
  // Only the first part of a path names the setting; the rest leads to the place inside it. A bad
  // id in the first custom theme has the path `customThemes`, 0, `id`, so the whole list of themes
  // is dropped, including its valid ones. The set merges several issues in one setting.
  const invalid = new Set(parsed.error.issues.map(({ path }) => path[0]))
  // Filters the stored values, not parsed ones, since a failed parse returns no data. From `{
  // appTheme: 'sepia', fontSize: 20 }` only `fontSize` remains, and `appTheme` becomes `system`.
  // `parse` may be used because what remains was valid before and no rule spans two settings. An
  // issue from such a rule on the whole object would have an empty path, so nothing would be
  // filtered out and this would throw.
  return settingsSchema.parse(Object.fromEntries(Object.entries(stored).filter(([key]) => !invalid.has(key))))
}

/**
 * The lists and objects in the result are those of `settings`, not copies, so changing `rules` or
 * `quietHours` here also changes the settings.
 */
export function notificationPrefs(settings: Settings): NotificationPrefs {
  // Quiet hours are passed on in minutes, by default from 1320 to 420, so `from` can be greater
  // than `to`.
  return {
    enabled: settings['notifications.enabled'],
    kinds: settings['notifications.kinds'],
    whenInFront: settings['notifications.whenInFront'],
    sound: settings['notifications.sound'],
    hideDetails: settings['notifications.hideDetails'],
    quietHours: settings['notifications.quietHours'],
    longCommandSec: settings['notifications.longCommandSec'],
    quietMin: settings['notifications.quietMin'],
    rules: settings['notifications.rules'],
  }
}
