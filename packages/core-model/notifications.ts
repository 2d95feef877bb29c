import { z } from 'zod'
import { boundedText } from './bounded-text.ts'

export const NOTIFICATION_SEVERITIES = ['info', 'success', 'warning', 'error'] as const
export const NotificationSeverity = z.enum(NOTIFICATION_SEVERITIES)
export type NotificationSeverity = z.infer<typeof NotificationSeverity>

/** In the order in which they are shown. */
export const NOTIFICATION_GROUPS = ['connection', 'transfer', 'forward', 'terminal', 'account', 'app'] as const
export type NotificationGroup = (typeof NOTIFICATION_GROUPS)[number]

/** What a click on a notification or on one of its buttons does. */
export const NOTIFICATION_ACTIONS = [
  'open-session',
  'reconnect',
  'show-transfers',
  'retry-transfer',
  'open-forwarding',
  'open-sync',
  'open-devices',
  'open-teams',
  'open-updates',
  'dismiss',
] as const
export type NotificationAction = (typeof NOTIFICATION_ACTIONS)[number]

interface KindFacts {
  group: NotificationGroup
  severity: NotificationSeverity
  /** Whether it is on while the user has not chosen. */
  enabled: boolean
  /** "always" is raised even while notifications are off; a "session" kind follows the triggers of its session. */
  switch: 'setting' | 'always' | 'session'
  apps?: 'desktop'
}

export const NOTIFICATION_KINDS = {
  'session.disconnected': { group: 'connection', severity: 'warning', enabled: true, switch: 'setting' },
  'session.reconnected': { group: 'connection', severity: 'success', enabled: false, switch: 'setting' },
  'session.reconnectFailed': { group: 'connection', severity: 'error', enabled: true, switch: 'setting' },
  'session.security': { group: 'connection', severity: 'error', enabled: true, switch: 'always' },
  'transfer.finished': { group: 'transfer', severity: 'success', enabled: true, switch: 'setting' },
  'transfer.failed': { group: 'transfer', severity: 'error', enabled: true, switch: 'setting' },
  'transfer.needsAnswer': { group: 'transfer', severity: 'warning', enabled: true, switch: 'setting' },
  'forward.stopped': { group: 'forward', severity: 'warning', enabled: true, switch: 'setting' },
  'forward.autoStarted': { group: 'forward', severity: 'info', enabled: false, switch: 'setting' },
  'terminal.command': { group: 'terminal', severity: 'success', enabled: true, switch: 'session' },
  'terminal.silence': { group: 'terminal', severity: 'info', enabled: true, switch: 'session' },
  'terminal.quiet': { group: 'terminal', severity: 'info', enabled: true, switch: 'session' },
  'terminal.bell': { group: 'terminal', severity: 'info', enabled: true, switch: 'session' },
  'terminal.input': { group: 'terminal', severity: 'warning', enabled: true, switch: 'session' },
  'terminal.match': { group: 'terminal', severity: 'info', enabled: true, switch: 'session' },
  'terminal.agent': { group: 'terminal', severity: 'warning', enabled: true, switch: 'session' },
  'terminal.remote': { group: 'terminal', severity: 'info', enabled: true, switch: 'session' },
  'sync.failed': { group: 'account', severity: 'error', enabled: true, switch: 'setting' },
  'account.newDevice': { group: 'account', severity: 'warning', enabled: true, switch: 'setting' },
  // A new passkey replaces the two-factor code, so nobody may silence it.
  'account.passkeyAdded': { group: 'account', severity: 'warning', enabled: true, switch: 'always' },
  'team.joined': { group: 'account', severity: 'info', enabled: true, switch: 'setting' },
  'team.accessChanged': { group: 'account', severity: 'info', enabled: true, switch: 'setting' },
  'team.removed': { group: 'account', severity: 'warning', enabled: true, switch: 'setting' },
  'share.request': { group: 'account', severity: 'warning', enabled: true, switch: 'setting' },
  'app.update': { group: 'app', severity: 'info', enabled: true, switch: 'setting', apps: 'desktop' },
  'app.unfinishedTransfers': { group: 'app', severity: 'info', enabled: true, switch: 'setting' },
  'app.lockedWithTransfers': { group: 'app', severity: 'info', enabled: false, switch: 'setting' },
  'app.test': { group: 'app', severity: 'info', enabled: true, switch: 'always' },
} as const satisfies Record<string, KindFacts>
export type NotificationKind = keyof typeof NOTIFICATION_KINDS

/** What the terminal of one session may report; each enables the terminal kind of the same name. */
export const NOTIFY_TRIGGERS = ['command', 'silence', 'quiet', 'bell', 'input', 'match', 'agent', 'remote'] as const
export type NotifyTrigger = (typeof NOTIFY_TRIGGERS)[number]

/** The triggers that suit a session in which a coding agent works. */
export const AGENT_PRESET_TRIGGERS = ['agent', 'bell', 'remote'] as const satisfies readonly NotifyTrigger[]

/** Output after this long without any is a "silence" that ended. */
export const SILENCE_NOTIFY_SEC = 30

export const NOTIFICATION_RULES_MAX = 32
export const NOTIFICATION_RULE_NAME_MAX = 60

export const NotificationRule = z.object({
  id: boundedText(64),
  name: boundedText(NOTIFICATION_RULE_NAME_MAX),
  regex: boundedText(400),
  caseSensitive: z.boolean().optional(),
})
export type NotificationRule = z.infer<typeof NotificationRule>

const MINUTES_A_DAY = 1440
const MinuteOfDay = z
  .int()
  .min(0)
  .max(MINUTES_A_DAY - 1)

export const QuietHours = z.object({ enabled: z.boolean(), from: MinuteOfDay, to: MinuteOfDay })
export type QuietHours = z.infer<typeof QuietHours>

export interface NotificationPrefs {
  enabled: boolean
  /** What the user switched on or off; kinds that only another build knows may be among them. */
  kinds: Readonly<Record<string, boolean>>
  whenInFront: boolean
  sound: boolean
  hideDetails: boolean
  quietHours: QuietHours
  longCommandSec: number
  quietMin: number
  rules: readonly NotificationRule[]
}

const SourceId = boundedText(64).optional()

/** What a notification is about. */
export const NotificationSource = z.object({
  hostId: SourceId,
  sessionId: SourceId,
  tabId: SourceId,
  transferId: SourceId,
  ruleId: SourceId,
  teamId: SourceId,
})
export type NotificationSource = z.infer<typeof NotificationSource>

export const NOTIFICATION_TITLE_MAX = 120
export const NOTIFICATION_BODY_MAX = 240
export const NOTIFICATION_HISTORY_MAX = 200
export const NOTIFICATION_HISTORY_DAYS = 30
/** Texts may be this much longer than their writers cut them. */
const TEXT_SLACK = 8

export const NotificationRecord = z.object({
  id: boundedText(64),
  /** Any text, so that the records of a newer build are still listed. */
  kind: boundedText(64),
  severity: NotificationSeverity,
  title: boundedText(NOTIFICATION_TITLE_MAX + TEXT_SLACK),
  body: boundedText(NOTIFICATION_BODY_MAX + TEXT_SLACK),
  time: z.number(),
  source: NotificationSource,
  actions: z.array(boundedText(32)).max(6),
  read: z.boolean(),
  /** Stays in the system's list until it is answered. */
  sticky: z.boolean().optional(),
  /** How many events this one record stands for. */
  count: z.int().positive().optional(),
})
export type NotificationRecord = z.infer<typeof NotificationRecord>

export function isNotificationKind(value: unknown): value is NotificationKind {
  return typeof value === 'string' && Object.hasOwn(NOTIFICATION_KINDS, value)
}

export function notificationGroupOf(kind: string): NotificationGroup {
  return isNotificationKind(kind) ? NOTIFICATION_KINDS[kind].group : 'app'
}

export function kindEnabled(prefs: Pick<NotificationPrefs, 'enabled' | 'kinds'>, kind: NotificationKind): boolean {
  const facts = NOTIFICATION_KINDS[kind]
  if (facts.switch === 'always') return true
  if (!prefs.enabled) return false
  return facts.switch === 'session' || (prefs.kinds[kind] ?? facts.enabled)
}

export function normalizeTriggers(list: readonly string[] | null | undefined): NotifyTrigger[] {
  return NOTIFY_TRIGGERS.filter((trigger) => list?.includes(trigger))
}

export function isNotificationAction(value: unknown): value is NotificationAction {
  return NOTIFICATION_ACTIONS.some((action) => action === value)
}

/** What a click on the notification itself does. */
export function defaultNotificationAction({ actions }: Pick<NotificationRecord, 'actions'>): NotificationAction | null {
  return actions.filter(isNotificationAction).find((action) => action !== 'dismiss') ?? null
}

export function inQuietHours({ enabled, from, to }: QuietHours, minute: number): boolean {
  if (!enabled || from === to) return false
  return from < to ? from <= minute && minute < to : minute >= from || minute < to
}

export function minuteOfDay(date: Date): number {
  return date.getHours() * 60 + date.getMinutes()
}

/** HH:MM; minutes outside the day wrap into it. */
export function formatMinuteOfDay(minute: number): string {
  const inDay = ((Math.round(minute) % MINUTES_A_DAY) + MINUTES_A_DAY) % MINUTES_A_DAY
  const twoDigits = (value: number): string => String(value).padStart(2, '0')
  return `${twoDigits(Math.floor(inDay / 60))}:${twoDigits(inDay % 60)}`
}
