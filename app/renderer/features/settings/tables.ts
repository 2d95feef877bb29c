/*
 * Holds the static tables that tie each setting key to its settings page and its translated label.
 * `SETTINGS_PAGES` is the base: the flat label table is derived from it, and `ADVANCED_KEYS` picks
 * some of its rows for the collapsed section. The settings search merges the pages with
 * `DEVICE_ROWS`, device rows last, so on one page a device row with the same key would replace the
 * setting's label. Settings without a row are listed with a reason in `DESKTOP_UNEXPOSED`. The
 * imports are types, so loading these tables pulls in no other module.
 */
import type { ParseKeys } from 'i18next'
import type { SettingKey } from '#core-model/settings/settings'
import type { CategoryId } from './categories.ts'

/**
 * Keys of the `settings` translation namespace, so with typed i18next resources a misspelt label
 * fails to compile instead of showing a raw key. A label key need not repeat the setting key or
 * its prefix: `hosts.reachability` is labelled by `ssh.reachability`, and `sync.syncLogs` by
 * `logs.sync`. Renaming a text therefore means changing the value in the tables, while the setting
 * key on the left must stay as the settings define it. The page is a third, separate choice:
 * `sync.syncCredentials` sits on the security page.
 */
export type LabelKey = ParseKeys<'settings'>

/** The settings on each page in display order, with the text key for both the row and its search hit. */
export const SETTINGS_PAGES: Partial<Record<CategoryId, Partial<Record<SettingKey, LabelKey>>>> = {
  appearance: {
    appTheme: 'appearance.appTheme',
    appThemeName: 'appearance.appThemeName',
    appAccent: 'appearance.appAccent',
    language: 'appearance.language',
    'forms.defaultMode': 'appearance.formsDefaultMode',
    terminalThemeId: 'appearance.terminalTheme',
    customThemes: 'customThemes.title',
    keepTextReadable: 'appearance.keepTextReadable',
  },
  terminal: {
    fontFamily: 'terminal.fontFamily',
    fontSize: 'terminal.fontSize',
    lineHeight: 'terminal.lineHeight',
    boldText: 'terminal.boldText',
    boldIsBright: 'terminal.boldIsBright',
    cursorStyle: 'terminal.cursorStyle',
    cursorBlink: 'terminal.cursorBlink',
    autocomplete: 'terminal.autocomplete',
    autocompleteHostLookup: 'terminal.autocompleteHostLookup',
    autocompleteTab: 'terminal.autocompleteTab',
    copyOnSelect: 'terminal.copyOnSelect',
    pasteWarning: 'terminal.pasteWarning',
    rightClick: 'terminal.rightClick',
    bell: 'terminal.bell',
    'terminal.connectScreen': 'terminal.connectScreen',
    'terminal.connectPace': 'terminal.connectPace',
    'terminal.localEcho': 'terminal.localEcho',
    scrollback: 'terminal.scrollback',
    smartHighlight: 'terminal.smartHighlight',
    keywordHighlight: 'terminal.keywordHighlight',
    'terminal.backgroundOpacity': 'terminal.backgroundOpacity',
    'terminal.backgroundBlur': 'terminal.backgroundBlur',
    'terminal.backgroundInBackups': 'terminal.backgroundInBackups',
    defaultTermType: 'terminal.defaultTermType',
    wordSeparators: 'terminal.wordSeparators',
    ligatures: 'terminal.ligatures',
    localShellPath: 'terminal.localShellPath',
    optionAsMeta: 'terminal.optionAsMeta',
  },
  ssh: {
    'ssh.connectTimeoutSec': 'ssh.connectTimeout',
    'ssh.autoReconnect': 'ssh.autoReconnect',
    'ssh.hostKeyPolicy': 'ssh.hostKeyPolicy',
    'ssh.agentForwarding': 'ssh.agentForwarding',
    'ssh.configLink': 'ssh.configLink',
    'hosts.reachability': 'ssh.reachability',
    'links.handleSsh': 'ssh.handleLinks',
    'ssh.systemAgent': 'ssh.systemAgent',
    'ssh.agentSource': 'ssh.agentSource',
    'ssh.agentPath': 'ssh.agentPath',
    'ssh.legacyAlgorithms': 'ssh.legacyAlgorithms',
    'ssh.pqc': 'ssh.pqc',
  },
  background: {
    'ssh.keepaliveIntervalSec': 'ssh.keepaliveInterval',
    'ssh.keepaliveCountMax': 'ssh.keepaliveCountMax',
  },
  notifications: {
    'notifications.enabled': 'notifications.enabled',
    'notifications.whenInFront': 'notifications.whenInFront',
    'notifications.sound': 'notifications.sound',
    'notifications.hideDetails': 'notifications.hideDetails',
    'notifications.quietHours': 'notifications.quietHours',
    'notifications.kinds': 'notifications.kinds',
    'notifications.longCommandSec': 'notifications.longCommandSec',
    'notifications.quietMin': 'notifications.quietMin',
    'notifications.rules': 'notifications.rules',
  },
  sftp: {
    'sftp.showHidden': 'sftp.showHidden',
    'sftp.conflictDefault': 'sftp.conflictDefault',
    'sftp.verifyResumed': 'sftp.verifyResumed',
    'sftp.unfinishedDays': 'sftp.unfinishedDays',
    'sftp.trash': 'sftp.trash',
    'sftp.downloadDir': 'sftp.downloadDir',
    'sftp.openWith': 'sftp.openWith',
  },
  security: {
    'security.appLock': 'security.appLock',
    'security.autoLockMinutes': 'security.autoLockMinutes',
    'security.lockOnSleep': 'security.lockOnSleep',
    'security.clipboardClearSec': 'security.clipboardClearSec',
    'sync.syncCredentials': 'security.syncCredentials',
    'team.sharePresence': 'security.sharePresence',
    'security.leakedPasswordCheck': 'security.leakedPasswordCheck',
  },
  ai: {
    aiEnabled: 'ai.assistant',
    'ai.previewBeforeSend': 'ai.previewBeforeSend',
    'ai.provider': 'ai.enable',
  },
  shortcuts: {
    shortcuts: 'shortcuts.title',
  },
  updates: {
    'updater.enabled': 'updates.enabled',
    'updater.feedUrl': 'updates.feedUrl',
  },
  logs: {
    'logging.byVault': 'logs.title',
    'sync.syncLogs': 'logs.sync',
    'recording.maxSizeMb': 'recordings.maxSize',
    'recording.retentionDays': 'recordings.retention',
    'recording.storageMb': 'recordings.storage',
  },
}

/**
 * Label lookup for code that knows a setting but not its page. Each page becomes key and label
 * pairs, and all pairs are joined into one object, so `fontSize` gives `terminal.fontSize` without
 * naming the terminal page. If a key stood on two pages, the later page's label would win, so a
 * key should have one row. Device rows such as `interfaceSize` are not in it, and neither are the
 * settings without a row, such as `windowBounds`; a caller must expect undefined for them. It is
 * built once, when the module loads, and must stay below `SETTINGS_PAGES`, which it reads at that
 * moment.
 */
export const SETTING_LABELS: Partial<Record<SettingKey, LabelKey>> = Object.fromEntries(
  Object.values(SETTINGS_PAGES).flatMap((page) => Object.entries(page)),
)

/** Rows that the search finds although their values are not stored in the settings. */
export const DEVICE_ROWS: Partial<Record<CategoryId, Record<string, LabelKey>>> = {
  appearance: { interfaceSize: 'appearance.interfaceSize', systemTitleBar: 'appearance.systemTitleBar' },
  terminal: { terminalBackground: 'terminal.backgroundImage' },
}

/** Settings in the collapsed "Advanced" section. */
export const ADVANCED_KEYS = {
  terminal: ['defaultTermType', 'wordSeparators', 'ligatures', 'localShellPath', 'optionAsMeta'],
  ssh: ['ssh.legacyAlgorithms', 'ssh.pqc'],
} satisfies Partial<Record<CategoryId, SettingKey[]>>

/** Why a setting has no row. A new setting must be added here or to `SETTINGS_PAGES`. */
export const DESKTOP_UNEXPOSED: Partial<Record<SettingKey, string>> = {
  'policy.personalOptIn': "set on each team's page",
  windowBounds: 'internal: the window geometry restored at launch',
  lastSession: 'internal: the tabs restored at launch',
  lastSftpPaths: "internal: the file browser's last folder for each host",
  lastSftpTabs: 'internal: the SFTP tabs restored at launch',
  hostsSort: 'the sort control of the hosts screen',
  hostsView: 'the list or cards control of the hosts screen',
  hostsGroupByTag: '"Group by tag" in the menu of the hosts screen',
  'tailscale.controlUrl': 'typed in the Tailscale import',
  snippetShortcuts: 'set in the editor of each snippet',
  shortcutsLocal: 'edited together with `shortcuts`, as "This device only"',
  'security.biometric': 'mobile only: fingerprint or face unlock',
  'security.blockScreenshots': 'mobile only: a desktop window is protected only while it shows a private key',
  'background.keepAlive': 'mobile only: the foreground service that keeps sessions alive',
  'background.notificationsAsked': 'mobile only: whether the notification permission was asked for',
  'background.wakeLock': "mobile only: the foreground service's wake lock",
  'background.wifiLock': "mobile only: the foreground service's Wi-Fi lock",
  'background.disconnectAfterMin': 'mobile only: a desktop session stays until it is closed',
  'terminal.shakeAction': 'mobile only: what shaking the phone sends',
  'terminal.predictiveText': 'mobile only: word prediction of the on-screen keyboard',
  'terminal.keyboardMode': 'mobile only: what kind of field the terminal is to the on-screen keyboard',
}
