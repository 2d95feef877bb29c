export const NOTIFICATION_SEVERITIES = ['info', 'success', 'warning', 'error'] as const
export type NotificationSeverity = (typeof NOTIFICATION_SEVERITIES)[number]

/** In the order of display. */
export const NOTIFICATION_GROUPS = ['connection', 'transfer', 'forward', 'terminal', 'account', 'app'] as const
export type NotificationGroup = (typeof NOTIFICATION_GROUPS)[number]

interface KindFacts {
  group: NotificationGroup
  severity: NotificationSeverity
  /** Whether the kind is on if the user has not chosen. */
  enabled: boolean
  /**
   * "always" is shown even if notifications are turned off; a "session" kind depends on the triggers of its session.
   */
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
  // It names work that was not taken over anywhere.
  'sync.rejected': { group: 'account', severity: 'warning', enabled: true, switch: 'always' },
  'account.newDevice': { group: 'account', severity: 'warning', enabled: true, switch: 'setting' },
  // A new passkey can replace the second factor, so this notification cannot be turned off.
  'account.passkeyAdded': { group: 'account', severity: 'warning', enabled: true, switch: 'always' },
  'team.joined': { group: 'account', severity: 'info', enabled: true, switch: 'setting' },
  'team.memberWaiting': { group: 'account', severity: 'info', enabled: true, switch: 'setting' },
  'team.accessChanged': { group: 'account', severity: 'info', enabled: true, switch: 'setting' },
  'team.removed': { group: 'account', severity: 'warning', enabled: true, switch: 'setting' },
  'share.request': { group: 'account', severity: 'warning', enabled: true, switch: 'setting' },
  'app.update': { group: 'app', severity: 'info', enabled: true, switch: 'setting', apps: 'desktop' },
  'app.unfinishedTransfers': { group: 'app', severity: 'info', enabled: true, switch: 'setting' },
  'app.cutShort': { group: 'app', severity: 'warning', enabled: true, switch: 'setting' },
  'app.lockedWithTransfers': { group: 'app', severity: 'info', enabled: false, switch: 'setting' },
  // For example, a recording has stopped, or a change was not uploaded.
  'app.notice': { group: 'app', severity: 'warning', enabled: true, switch: 'always', apps: 'desktop' },
  'app.asRoot': { group: 'app', severity: 'warning', enabled: true, switch: 'always', apps: 'desktop' },
  'app.test': { group: 'app', severity: 'info', enabled: true, switch: 'always' },
} as const satisfies Record<string, KindFacts>
export type NotificationKind = keyof typeof NOTIFICATION_KINDS

export const NOTIFICATION_TITLE_MAX = 120
export const NOTIFICATION_BODY_MAX = 240
/** For a body that lists hosts, of which a run may have 500. */
export const NOTIFICATION_LIST_MAX = 16_000

export function isNotificationKind(value: unknown): value is NotificationKind {
  return typeof value === 'string' && Object.hasOwn(NOTIFICATION_KINDS, value)
}

export function notificationGroupOf(kind: string): NotificationGroup {
  return isNotificationKind(kind) ? NOTIFICATION_KINDS[kind].group : 'app'
}
