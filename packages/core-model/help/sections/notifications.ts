/*
 * Holds the help for the notification settings: the general switches, quiet hours, two time
 * thresholds, one switch for each kind of event, and the fields of a line-matching rule. The
 * section is built once at module load and keeps no state. For the two thresholds, both the
 * allowed range and the default are looked up by setting id, and the rule name's limit comes from
 * an imported constant. The other numbers, such as 10 seconds for a transfer or 1,000 characters
 * of a line, are plain text and change only by hand.
 */
import { NOTIFICATION_RULE_NAME_MAX } from '../../notifications/notifications.ts'
import { range, setting, settingDefaultNum } from '../limits.ts'
import { section } from '../entry.ts'

/**
 * A threshold names its setting three times: in the key with the settings. prefix, and in the
 * range and default lookups without it, so a rename has to touch all three. Quiet hours depend on
 * the order of their two times: 22:00 to 07:00 starts later than it ends, so it runs nine hours
 * past midnight, while 22:00 to 22:00 gives none. Defaults that read “once you are logged in”
 * belong to events of an account or team, which cannot occur without one. The pattern example
 * holds two alternatives with remarks in brackets, so it is not one pattern to paste whole.
 */
export const settingsNotifications = section('Settings: Notifications', 'Settings › Notifications', {
  'settings.notifications.enabled': {
    summary:
      'On, the app lists what happened under the bell and hands the kinds switched on below to your system as notifications. Off, nothing is listed or shown, except that a changed host key, a connection refused for security reasons and a passkey added to your account are always listed.',
    default: 'On.',
  },
  'settings.notifications.whenInFront': {
    summary:
      'A system notification normally shows only when you are not looking: the app is behind another window, or the session is in another tab. On, it shows every time.',
    default: 'Off.',
  },
  'settings.notifications.sound': {
    summary:
      "Whether a system notification plays your system's notification sound. The system can still silence it (Do Not Disturb, Focus assist).",
    default: 'On.',
  },
  'settings.notifications.hideDetails': {
    summary:
      'A system notification then names only the kind of event, with no host name, file name or terminal text. The list under the bell keeps the details.',
    default: "Off: the host's name shows, on the lock screen too.",
    caution:
      "With this off, a matching line or a program's message can show whatever it holds. The passwords, keys and tokens the app recognises are replaced, but it cannot know every secret.",
  },
  'settings.notifications.quietHours': {
    summary: 'A time of day in which no system notification shows or sounds. Events are still listed under the bell.',
    default: 'Off.',
    example: 'From 22:00 to 07:00',
  },
  'settings.notifications.quietFrom': {
    summary: 'When quiet hours start, in local time. A start later than the end means that they run past midnight.',
    default: '22:00.',
  },
  'settings.notifications.quietUntil': {
    summary: 'When quiet hours end, in local time. An end equal to the start means no quiet hours.',
    default: '07:00.',
  },
  'settings.notifications.longCommandSec': {
    summary: `A session that notifies when a command finishes does so only for one that ran at least this long, so that not every ls notifies. ${range(setting('notifications.longCommandSec'))} seconds.`,
    default: `${settingDefaultNum('notifications.longCommandSec')} seconds.`,
  },
  'settings.notifications.quietMin': {
    summary: `A session that notifies when it goes quiet does so after printing nothing for this long: a build that ended, a stuck download, a waiting program. It notifies once per quiet spell; new output starts the count again. ${range(setting('notifications.quietMin'))} minutes.`,
    default: `${settingDefaultNum('notifications.quietMin')} minutes.`,
  },
  'settings.notifications.sessionDisconnected': {
    summary:
      'A session lost its connection without being closed. You are told once, also while the app tries to reconnect, and offered Reconnect.',
    default: 'On.',
  },
  'settings.notifications.sessionReconnected': {
    summary: 'Auto-reconnect brought a dropped session back.',
    default: 'Off: the session simply works again.',
  },
  'settings.notifications.sessionReconnectFailed': {
    summary:
      'The app stopped trying to reconnect a session because it needs you: the host key was refused, or the login was cancelled or waits for an answer. You are offered Reconnect.',
    default: 'On.',
  },
  'settings.notifications.transferFinished': {
    summary:
      'A file transfer finished while the app was not in front, or after more than 10 seconds. Transfers that finish together give one notification.',
    default: 'On.',
  },
  'settings.notifications.transferFailed': {
    summary: 'A file transfer stopped on an error. The notification gives the reason and offers Retry.',
    default: 'On.',
  },
  'settings.notifications.transferNeedsAnswer': {
    summary:
      'A transfer is waiting for you to decide about a file that already exists. The notification stays until you answer.',
    default: 'On.',
  },
  'settings.notifications.forwardStopped': {
    summary:
      'A running rule stopped because its connection was lost, or a rule could not start. A rule you stop by hand reports nothing.',
    default: 'On.',
  },
  'settings.notifications.forwardAutoStarted': {
    summary: "A rule set to start with the app, or with its host's connection, was started.",
    default: 'Off.',
  },
  'settings.notifications.syncFailed': {
    summary:
      'Sync has stopped and cannot recover by itself: your password was changed elsewhere, this device was removed from your account, or the server refuses. Being offline does not count; that shows in the sidebar.',
    default: 'On, once you are logged in.',
  },
  'settings.notifications.newDevice': {
    summary:
      'A new device is on your account. The app finds out when it checks the account, after a sync and every 15 minutes, not at the moment it happens.',
    default: 'On, once you are logged in.',
    caution: "If it was not you, revoke it under your account's devices and change your password.",
  },
  'settings.notifications.teamJoined': {
    summary:
      'Your account is now in a team it was not in before. An invitation itself arrives by email and cannot be shown here.',
    default: 'On, once you are logged in.',
  },
  'settings.notifications.teamMemberWaiting': {
    summary: 'Someone has accepted an invitation to one of your teams, and is waiting for you to confirm them.',
    default: 'On, once you are logged in.',
  },
  'settings.notifications.teamAccessChanged': {
    summary:
      'Your role in a team changed, its ownership was offered to you, or your access to one of its vaults was given, changed or removed.',
    default: 'On, once you are logged in.',
  },
  'settings.notifications.teamRemoved': {
    summary: 'Your account is no longer in a team, and its vaults are closed on this device.',
    default: 'On, once you are logged in.',
  },
  'settings.notifications.shareRequest': {
    summary: 'Someone is waiting to be let into a session you share, or asks to type in it.',
    default: 'On.',
  },
  'settings.notifications.appUpdate': {
    summary:
      'A newer version of Velmarch was found. The app looks once a day, and only while update checks are allowed in Settings › Updates.',
    default: 'On.',
  },
  'settings.notifications.unfinishedTransfers': {
    summary:
      'When the app opens and finds transfers that an earlier run left unfinished, it says so once, so that you can resume or discard them.',
    default: 'On.',
  },
  'settings.notifications.cutShort': {
    summary:
      'If the app closed in the middle of a macro or a run on several hosts, it tells you when it next opens on which hosts that had started, and on which it never ran.',
    default: 'On.',
  },
  'settings.notifications.lockedWithTransfers': {
    summary: 'The app locked while file transfers are still running. They continue behind the lock.',
    default: 'Off.',
  },
  'settings.notifications.ruleName': {
    summary: `Names the rule in the title of its notification, as in “Errors on web-01”. Up to ${NOTIFICATION_RULE_NAME_MAX} characters.`,
    example: 'Errors',
  },
  'settings.notifications.rulePattern': {
    summary:
      'A regular expression. A session with “When a line matches” switched on notifies when a line of its output matches, and shows only that line, cut short, with the secrets the app recognises replaced. Only the first 1,000 characters of a line are examined. A pattern that could run for ever, such as (a+)+, is refused, and a rule that proves slow is switched off until you edit it.',
    example: 'error|failed (either word), or ^Deploy finished (a line that starts so)',
    caution: 'Lines inside a full-screen program, such as an editor or a pager, are not examined.',
  },
  'settings.notifications.ruleCase': {
    summary:
      'On, the pattern matches only text with the same capitals and small letters. Off, ERROR, Error and error are alike.',
    default: 'Off.',
  },
})
