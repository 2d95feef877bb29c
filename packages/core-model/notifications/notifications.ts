import { z } from 'zod'
import { boundedText } from '../text/bounded-text.ts'
import {
  NOTIFICATION_LIST_MAX,
  NOTIFICATION_KINDS,
  NOTIFICATION_SEVERITIES,
  NOTIFICATION_TITLE_MAX,
  type NotificationKind,
} from './notification-kinds.ts'

/** What a click on a notification or one of its buttons does. */
export const NOTIFICATION_ACTIONS = [
  'open-session',
  'open-files',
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

/** The events that the terminal of a session can report. Each enables the terminal kind with the same name. */
export const NOTIFY_TRIGGERS = ['command', 'silence', 'quiet', 'bell', 'input', 'match', 'agent', 'remote'] as const
export type NotifyTrigger = (typeof NOTIFY_TRIGGERS)[number]

/** The triggers for a session with a coding agent. */
export const AGENT_PRESET_TRIGGERS = ['agent', 'bell', 'remote'] as const satisfies readonly NotifyTrigger[]

/** Output after a pause of at least this length is reported as the end of a "silence". */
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
  /** The user's choices. They may include kinds that only another version knows. */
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

/** The subject of a notification. */
export const NotificationSource = z.object({
  hostId: SourceId,
  sessionId: SourceId,
  /** The connection attempt of a file pane. */
  connectId: boundedText(200).optional(),
  tabId: SourceId,
  transferId: SourceId,
  ruleId: SourceId,
  teamId: SourceId,
  /** A vault that the person can no longer open. */
  vaultId: SourceId,
})
export type NotificationSource = z.infer<typeof NotificationSource>

export const NOTIFICATION_HISTORY_MAX = 200
export const NOTIFICATION_HISTORY_DAYS = 30
/** How much longer than the normal limit a stored text may be. */
const TEXT_SLACK = 8

export const NotificationRecord = z.object({
  id: boundedText(64),
  /** Not an enum, so that the records of a newer version are still listed. */
  kind: boundedText(64),
  severity: z.enum(NOTIFICATION_SEVERITIES),
  title: boundedText(NOTIFICATION_TITLE_MAX + TEXT_SLACK),
  body: boundedText(NOTIFICATION_LIST_MAX + TEXT_SLACK),
  time: z.number(),
  source: NotificationSource,
  actions: z.array(boundedText(32)).max(6),
  read: z.boolean(),
  /** Whether the system notification stays until it is answered. */
  sticky: z.boolean().optional(),
  /** The number of events that this record stands for. */
  count: z.int().positive().optional(),
})
export type NotificationRecord = z.infer<typeof NotificationRecord>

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

/** Formats minutes as HH:MM. Values outside the day wrap around. */
export function formatMinuteOfDay(minute: number): string {
  const inDay = ((Math.round(minute) % MINUTES_A_DAY) + MINUTES_A_DAY) % MINUTES_A_DAY
  const twoDigits = (value: number): string => String(value).padStart(2, '0')
  return `${twoDigits(Math.floor(inDay / 60))}:${twoDigits(inDay % 60)}`
}
