/*
 * Turns settings, account, sync and app state into the one-line text below each settings
 * category's title. Everything arrives through the inputs and the `now` argument, so nothing here
 * loads or stores data. One function fills the whole record, and the small helpers work out the
 * texts that need more than one case: sync state, elapsed time, terminal theme, notifications and
 * AI provider. Option labels pass through the lower-casing helper at the end before they go into a
 * sentence.
 */
import type { TFunction } from 'i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { SettingsView } from '#contract/ipc/views/settings'
import { formatFontSize } from '#core-model/appearance/fonts'
import { shortcutOverrides } from '#core-model/settings/shortcuts'
import { syncReason } from '../../../format/sync-reason.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { isPartlySynced } from '../../../state/sync.ts'
import { MATCH_APP_THEME_ID, themeChoices } from '../../../workspace/themes.ts'
import type { CategoryId } from '../categories.ts'
import { APP_THEME_KEY, AUTO_LOCK_MINUTES, KEEPALIVE_SECONDS, optionLabel } from '../presets.ts'

type T = TFunction<'settings'>
type SyncState = InvokeAnswer<'sync.status'>

/**
 * `account` and `sync` may be undefined: the account line then reads as local, or as waiting for
 * the first sync.
 */
export interface SummaryInputs {
  settings: SettingsView
  account: InvokeAnswer<'account.status'> | undefined
  sync: SyncState | undefined
  hasAppLock: boolean
  version: string
  loggingVaults: number
}

/** The line below each category's title. */
export function summaries(t: T, inputs: SummaryInputs, now = Date.now()): Record<CategoryId, string> {
  const { settings, account, sync, hasAppLock, version, loggingVaults } = inputs
  const onOff = (isOn: boolean) => t(isOn ? 'summary.on' : 'summary.off')
  // Zero overrides selects the default text, so the count is worked out before the record is
  // built.
  const changedShortcuts = Object.keys(shortcutOverrides(settings)).length
  // The return type names every `CategoryId`, so a new category does not compile until it has a
  // line here.
  return {
    account:
      account?.mode === 'account'
        ? `${account.user?.email ?? t('account.signedIn')} · ${syncText(t, sync, now)}`
        : t('summary.local'),
    appearance: t('summary.appearance', {
      theme: t(APP_THEME_KEY[settings.appTheme]),
      terminalTheme: terminalThemeName(t, settings),
    }),
    terminal: t('summary.terminal', {
      font: settings.fontFamily,
      size: formatFontSize(settings.fontSize),
    }),
    ssh: t('summary.ssh', {
      timeout: settings['ssh.connectTimeoutSec'],
    }),
    background: t('summary.background', {
      every: inline(optionLabel(KEEPALIVE_SECONDS(t), settings['ssh.keepaliveIntervalSec'])),
    }),
    notifications: notificationsSummary(t, settings),
    sftp: t('summary.sftp', { hidden: onOff(settings['sftp.showHidden']) }),
    security: hasAppLock
      ? t('summary.security', {
          lock: onOff(true),
          autoLock: inline(optionLabel(AUTO_LOCK_MINUTES(t), settings['security.autoLockMinutes'])),
        })
      : t('summary.securityOff'),
    cli: t('summary.cli'),
    ai: t('summary.ai', { assistant: onOff(settings.aiEnabled), provider: providerName(t, settings) }),
    shortcuts:
      changedShortcuts > 0 ? t('summary.shortcutsChanged', { count: changedShortcuts }) : t('summary.shortcutsDefault'),
    updates: t('summary.updates', { state: onOff(settings['updater.enabled']), version }),
    logs: loggingVaults > 0 ? t('summary.logsEnabled', { count: loggingVaults }) : t('summary.logsNone'),
    importExport: t('summary.importExport'),
    backups: t('summary.backups'),
    profiles: t('summary.profiles'),
    about: t('summary.about', { version }),
  }
}

/**
 * The order decides which text wins: a running, offline or failed sync hides the "incomplete"
 * note, and that note hides the time of the last sync. An undefined state falls through every test
 * to "waiting".
 */
function syncText(t: T, state: SyncState | undefined, now: number): string {
  if (state?.status === 'syncing') return t('account.syncing')
  if (state?.status === 'offline') return t('account.syncOffline')
  if (state?.status === 'error') return t('account.syncError', { error: syncReason(state.error ?? '') })
  // This text lives in the `common` namespace, which `t`, bound to `settings`, is not typed for,
  // hence the global `i18n`.
  if (state && isPartlySynced(state)) return i18n.t('common:sidebarFooter.incomplete')
  return state?.lastSyncAt
    ? t('account.syncIdle', { ago: agoText(t, state.lastSyncAt, now) })
    : t('account.syncWaiting')
}

/**
 * Both times are in milliseconds. Each unit is rounded down: 59 minutes stay minutes, 90 become 1
 * hour, 1439 become 23 hours and 1440 become 1 day. A time slightly in the future gives negative
 * minutes and reads as "now".
 */
function agoText(t: T, at: number, now: number): string {
  const minutes = Math.floor((now - at) / 60_000)
  if (minutes < 1) return t('account.agoNow')
  if (minutes < 60) return t('account.agoMinutes', { count: minutes })
  if (minutes < 1440) return t('account.agoHours', { count: Math.floor(minutes / 60) })
  return t('account.agoDays', { count: Math.floor(minutes / 1440) })
}

/**
 * A theme id that matches no choice is shown as it is, so the line is never blank for it.
 */
function terminalThemeName(t: T, { terminalThemeId, customThemes }: SettingsView): string {
  if (terminalThemeId === MATCH_APP_THEME_ID) return t('appearance.terminalThemeMatchApp')
  return themeChoices(customThemes).find(({ id }) => id === terminalThemeId)?.name ?? terminalThemeId
}

/**
 * The rule count matters only while notifications are on; switched off, the line says so even if
 * rules exist.
 */
function notificationsSummary(t: T, settings: SettingsView): string {
  if (!settings['notifications.enabled']) return t('summary.notificationsOff')
  const count = settings['notifications.rules'].length
  return count > 0 ? t('summary.notificationsOnRules', { count }) : t('summary.notificationsOn')
}

/**
 * A new provider kind needs an entry in this lookup, or indexing it with `provider.kind` no longer
 * type-checks.
 */
function providerName(t: T, { 'ai.provider': provider }: SettingsView): string {
  if (!provider) return t('summary.aiNoProvider')
  return { anthropic: 'Anthropic', openai: 'OpenAI', server: t('ai.kindServer') }[provider.kind]
}

/** Lower-cases a label inside a sentence: "Off" becomes "off", but "Custom: 45 s" stays. */
const inline = (label: string): string => (/\d/.test(label) ? label : label.toLowerCase())
