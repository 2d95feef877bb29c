/*
 * Turns a notification kind and loosely typed parameters into a title and a body, from one table
 * of English texts that a translator can replace. The kind selects the wording, and the parameters
 * fill the placeholders or choose between variants. Separate helpers write durations, give the
 * vague text for a lock screen, describe the channels, and reduce outside text to one short line.
 * The functions keep no state, and those that produce wording take the translator as their last
 * parameter, with English as the default. `notificationText` does not clean its parameters, so
 * text from a remote program has to go through `sanitizeNotificationText` first.
 */
import { cutText } from '../text/cut-text.ts'
import { bundleTranslator, type Variables } from '../i18n/messages.ts'
import {
  NOTIFICATION_BODY_MAX,
  NOTIFICATION_GROUPS,
  notificationGroupOf,
  type NotificationGroup,
  type NotificationKind,
} from './notification-kinds.ts'
import { redactSecretsInText } from '../redaction.ts'

/** The English texts of notifications, and of two questions that the main process asks. */
export const NOTIFY_TEXT = {
  'fallback.host': 'a session',
  'fallback.rule': 'a rule',
  'fallback.ruleStart': 'A rule',
  'fallback.team': 'a team',
  'fallback.teamStart': 'A team',
  'fallback.device': 'A device',
  'fallback.passkey': 'A passkey',
  'fallback.guest': 'Someone',
  'duration.hm': '{{h}} h {{m}} min',
  'duration.h': '{{h}} h',
  'duration.ms': '{{m}} min {{s}} s',
  'duration.m': '{{m}} min',
  'duration.s': '{{s}} s',
  'session.disconnected.title': 'Disconnected from {{host}}',
  'session.disconnected.retrying': 'Velmarch is trying to reconnect.',
  'session.disconnected.lost': 'The connection was lost.',
  'session.reconnected.title': 'Reconnected to {{host}}',
  'session.reconnectFailed.title': 'Could not reconnect to {{host}}',
  'session.reconnectFailed.body': 'Velmarch stopped trying.',
  'session.security.changedTitle': 'Host key changed for {{host}}',
  'session.security.changedBody':
    'The connection is waiting for your decision. The server may have been reinstalled, or someone may be intercepting the connection.',
  'session.security.refusedTitle': 'Connection to {{host}} refused',
  'session.security.revoked': 'Its host key is refused in Known hosts.',
  'session.security.untrusted': 'Its host key is not trusted.',
  'transfer.finished.title': 'Transfer finished',
  'transfer.finished.titleMany_one': '{{count}} transfer finished',
  'transfer.finished.titleMany_other': '{{count}} transfers finished',
  'transfer.failed.title': 'Transfer failed',
  'transfer.failed.titleMany_one': '{{count}} transfer failed',
  'transfer.failed.titleMany_other': '{{count}} transfers failed',
  'transfer.files_one': '{{count}} file',
  'transfer.files_other': '{{count}} files',
  'transfer.needsAnswer.title': 'A transfer is waiting for your answer',
  'transfer.needsAnswer.exists': '{{name}} already exists.',
  'transfer.needsAnswer.existsAny': 'A file already exists.',
  'transfer.needsAnswer.edited': '{{name}} was saved in your editor and is waiting to be uploaded.',
  'forward.stopped.title': 'Port forwarding stopped: {{name}}',
  'forward.stopped.needsInput': 'It needs a passphrase or a password. Start it from Port forwarding.',
  'forward.autoStarted.title': 'Port forwarding started: {{name}}',
  'terminal.command.failedTitle': 'Command failed on {{host}}',
  'terminal.command.finishedTitle': 'Command finished on {{host}}',
  'terminal.command.ran': 'Ran for {{duration}}',
  'terminal.command.exitCode': 'exit code {{code}}',
  'terminal.silence.title': 'New output on {{host}}',
  'terminal.silence.body': 'After {{duration}} of silence.',
  'terminal.quiet.title': 'No output from {{host}}',
  'terminal.quiet.body': 'Nothing for {{duration}}. It may be done, or stuck.',
  'terminal.bell.title': 'Bell on {{host}}',
  'terminal.input.title': '{{host}} is waiting for input',
  'terminal.input.body': 'A password or passphrase is being asked for.',
  'terminal.input.password.title': '{{host}} is waiting for your password',
  'terminal.input.password.body': 'The connection goes on once you have entered it.',
  'terminal.input.passphrase.title': '{{host}} is waiting for your key passphrase',
  'terminal.input.passphrase.body': 'The connection goes on once you have entered it.',
  'terminal.input.code.title': '{{host}} is waiting for a code',
  'terminal.input.code.body': 'The server asked for it. The connection goes on once you have entered it.',
  'terminal.input.username.title': '{{host}} is waiting for your username',
  'terminal.input.username.body': 'The connection starts once you have entered it.',
  'terminal.input.hostkey.title': '{{host}} is waiting for you to check its identity',
  'terminal.input.hostkey.body': 'This device has not seen the host before. Nothing is sent until you decide.',
  'terminal.match.title': '{{name}} matched on {{host}}',
  'terminal.agent.title': 'A coding agent on {{host}} needs input',
  'terminal.remote.title': 'Notification from {{host}}',
  'sync.failed.title': 'Sync needs attention',
  'sync.failed.detail': 'Velmarch could not sync: {{detail}}',
  'sync.failed.body': 'Velmarch could not sync.',
  'sync.failed.LOCKED': 'Enter your account password again to sync on this device.',
  'sync.failed.PASSWORD_CHANGED': 'Your password was changed on another device. Log in again to keep syncing.',
  'sync.failed.UNAUTHORIZED':
    'The server no longer recognises this login, which can happen after it is restored from a backup. Log in again to keep syncing.',
  'sync.failed.ACCOUNT_UNKNOWN': 'The server no longer recognises your account. Enter your password to continue.',
  'sync.failed.DEVICE_REVOKED': 'This device was removed from your account. Log in again to keep syncing.',
  'sync.failed.ACCOUNT_DELETED': 'This account was deleted.',
  'sync.failed.SSO_REQUIRED':
    'Your team now requires its single sign-on. Log out, then sign in with SSO to keep syncing.',
  'sync.failed.SYNC_ITEM_TOO_LARGE':
    '“{{name}}” is too large to sync. It stays on this device, and everything else still syncs.',
  'sync.rejected.title': 'Changes in {{name}} were not accepted',
  'sync.rejected.kept': 'You can no longer edit there. Copies of your changes are in your own vault: {{name}}',
  'sync.rejected.lost': 'You can no longer edit there, and your changes could not be kept: {{name}}',
  'account.newDevice.title': 'A new device logged in to your account',
  'account.newDevice.body': '{{name}}. If this was not you, revoke it in Devices and change your password.',
  'account.passkeyAdded.title': 'A passkey was added to your account',
  'account.passkeyAdded.body':
    '{{name}}. It signs in without the two-factor code. If this was not you, remove it in Account & Sync › Security and account › Passkeys in the desktop app and change your password.',
  'team.joined.title': 'You were added to {{name}}',
  'team.memberWaiting.title': '{{name}} has joined {{detail}}',
  'team.memberWaiting.body': 'Compare their safety number, then confirm them. Until then, they get no vault.',
  'team.accessChanged.title': 'Your access in {{name}} changed',
  'team.accessChanged.declined': 'Your proposal in {{name}} was declined',
  'team.accessChanged.offered': 'You were offered ownership of the team. Accept it in Teams.',
  'team.accessChanged.owner': 'You are now its owner.',
  'team.accessChanged.member': 'You are now a member.',
  'team.accessChanged.localShell':
    'Local terminals are no longer allowed. Those already open keep running until you close them.',
  'team.accessChanged.vaultGiven': 'You were given access to {{name}}.',
  'team.accessChanged.vaultTaken': 'You no longer have access to {{name}}.',
  'team.accessChanged.vaultDeleted': '{{name}} was deleted. You can restore it in Teams.',
  'team.accessChanged.vaultAs.owner': '{{name}}: you are now the owner.',
  'team.accessChanged.vaultAs.edit': '{{name}}: you can now edit.',
  'team.accessChanged.vaultAs.view': '{{name}}: you can now only view.',
  'team.removed.deletedTitle': '{{name}} was deleted',
  'team.removed.deletedBody': 'Its owner deleted the team. Its vaults are closed on this device.',
  'team.removed.title': 'You are no longer in {{name}}',
  'team.removed.body': 'Its vaults are closed on this device.',
  'share.request.title': 'Your shared session on {{host}} needs an answer',
  'share.request.join': '{{name}} is waiting to be let in.',
  'share.request.control': '{{name}} asks to type in the session.',
  'share.request.body': 'Open the session to answer.',
  'app.update.title': 'Velmarch {{version}} is available',
  'app.update.titleAny': 'A new version of Velmarch is available',
  'app.update.body': 'Open Settings › Updates to see what is new.',
  'app.unfinishedTransfers.title_one': '{{count}} unfinished transfer',
  'app.unfinishedTransfers.title_other': '{{count}} unfinished transfers',
  'app.unfinishedTransfers.body': 'Open Transfers to resume or discard.',
  'app.cutShort.title': '{{name}} did not finish',
  'app.cutShort.waiting': 'Velmarch closed before it ran on: {{hosts}}.',
  'app.cutShort.begun': 'It had started on: {{hosts}}.',
  'app.lockedWithTransfers.title': 'Velmarch is locked',
  'app.lockedWithTransfers.body_one': '{{count}} transfer is still running.',
  'app.lockedWithTransfers.body_other': '{{count}} transfers are still running.',
  'app.asRoot.title': 'Velmarch is running as root',
  'app.asRoot.body':
    "This leaves its windows without the protection of the browser's sandbox. Start it as an ordinary user.",
  'app.test.title': 'Test notification',
  'app.test.body': 'This is how Velmarch notifies you.',
  'public.connection': 'A session needs attention',
  'public.transfer': 'File transfer update',
  'public.forward': 'Port forwarding update',
  'public.terminal': 'Terminal activity',
  'public.account': 'Account update',
  'public.app': 'Velmarch',
  'channel.connection.name': 'Connections',
  'channel.connection.description': 'A session was disconnected, reconnected or refused.',
  'channel.transfer.name': 'Transfers',
  'channel.transfer.description': 'A file transfer finished, failed or needs an answer.',
  'channel.forward.name': 'Port forwarding',
  'channel.forward.description': 'A port forwarding rule stopped or started.',
  'channel.terminal.name': 'Terminal activity',
  'channel.terminal.description': 'What you asked a session to notify you about.',
  'channel.account.name': 'Account & teams',
  'channel.account.description': 'Sync, devices, teams and shared sessions.',
  'channel.app.name': 'App',
  'channel.app.description': 'Updates and reminders from Velmarch itself.',
  'confirm.caSign.title': 'Sign a certificate',
  'confirm.caSign.message': 'Sign a certificate with the certificate authority “{{ca}}”?',
  'confirm.caSign.detail':
    '{{type}} for the key: {{subject}}\nPrincipals: {{principals}}\nValid for: {{validity}}\nForced command: {{forceCommand}}\nAllowed from: {{sourceAddress}}\nAllows: {{extensions}}\n\nWhoever holds this key can then log in as these principals on every server that trusts this CA, until the certificate expires.',
  'confirm.caSign.hostDetail':
    '{{type}} for the key: {{subject}}\nHost names: {{principals}}\nValid for: {{validity}}\n\nWhoever holds this key can then pose as these hosts to everyone who trusts this CA, until the certificate expires.',
  'confirm.caSign.typeUser': 'User certificate',
  'confirm.caSign.typeHost': 'Host certificate',
  'confirm.caSign.none': 'none',
  'confirm.caSign.anywhere': 'anywhere',
  'confirm.caSign.confirm': 'Sign',
  'confirm.cancel': 'Cancel',
  'confirm.stepCa.title': 'Get a certificate',
  'confirm.stepCa.message': 'Get a certificate for “{{key}}” from {{ca}}?',
  'confirm.stepCa.detailOidc':
    'This key is in “{{vault}}”, which others can change, and its Step CA settings are new on this device or were changed.\nCA: {{ca}}\nYour browser will open: {{idp}}\n\nContinue only if you expect this CA and this page: what you enter there goes to them.',
  'confirm.stepCa.detailJwk':
    'This key is in “{{vault}}”, which others can change, and its Step CA settings are new on this device or were changed.\nCA: {{ca}}\n\nContinue only if you expect this CA.',
  'confirm.stepCa.confirm': 'Continue',
  'confirm.stepCa.changedBy': 'Changed by {{who}}',
  'confirm.stepCa.anotherMember': 'another member',
  'confirm.stepCa.before': 'Approved before: {{ca}}',
  'confirm.stepCa.claim':
    '(Who changed it is what the key says, and any member can write that: judge by the CA above and what was approved before.)',
  'start.noDisplay': 'Velmarch needs a display, but none is set.',
  'start.diskFull':
    'Velmarch cannot start because the disk that holds {{folder}} is full. Free some space and start it again.',
  'start.notWritable': 'Velmarch cannot start because it cannot write to {{folder}}.',
  'start.noAnswer': 'Velmarch is already running but does not respond. End it, then start it again.',
  'start.managed':
    "Velmarch cannot show its window: this computer's browser is managed, and its policy {{policy}} does not allow it. Ask whoever manages the computer to change that.",
  'start.elsewhere': 'Velmarch seems to be open on another computer, “{{computer}}”.',
  'start.elsewhereDetail':
    'If it is, quit it there first: open on both, it can damage your data. If “{{computer}}” has crashed, or is this computer under an earlier name, open it here.',
  'start.openHere': 'Open here',
  'start.failed': 'Velmarch could not start: {{error}}',
  'start.close': 'Close',
  'confirm.notNow': 'Not now',
  'confirm.recordingFailed.title': 'Recording stopped',
  'confirm.recordingFailed.message':
    'The session on {{host}} continues, but it is no longer being recorded: the recording could not be saved.',
  'confirm.recordingFailed.detail': '{{error}}\n\nWhat was saved up to then is in Recordings.',
  'confirm.recordingFailed.confirm': 'Record again',
  'confirm.notUploaded.title': 'Changes not uploaded',
  'confirm.notUploaded.message': 'Your changes to {{path}} did not reach {{host}}.',
  'confirm.notUploaded.detail': '{{error}}\n\nThey are still in {{path}}',
  'confirm.notUploaded.confirm': 'Try again',
  'confirm.unsentEdits.message': 'Your changes to {{names}} did not reach the host.',
  'confirm.unsentEdits.detail': 'They are kept in {{folder}}',
  'confirm.unsentEdits.confirm': 'Show folder',
  'confirm.unsentEdits.later': 'Later',
  'running.message': 'End everything that is still running?',
  'running.terminals_one': 'A command is running in {{count}} terminal.',
  'running.terminals_other': 'Commands are running in {{count}} terminals.',
  'running.hosts_one': 'A command from a snippet is running on {{count}} host.',
  'running.hosts_other': 'A command from a snippet is running on {{count}} hosts.',
  'running.transfers_one': '{{count}} transfer is in progress.',
  'running.transfers_other': '{{count}} transfers are in progress.',
  'running.macros_one': 'A macro has not finished in {{count}} terminal.',
  'running.macros_other': 'Macros have not finished in {{count}} terminals.',
  'running.snippets_one': 'A snippet has yet to run in {{count}} terminal.',
  'running.snippets_other': 'A snippet has yet to run in {{count}} terminals.',
  'running.waiting_one': 'A command from a snippet has yet to run on {{count}} host.',
  'running.waiting_other': 'A command from a snippet has yet to run on {{count}} hosts.',
  'running.copies_one': 'A file has yet to be copied to or from {{count}} host.',
  'running.copies_other': 'A file has yet to be copied to or from {{count}} hosts.',
  'running.archives_one': '{{count}} archive of fetched files is being written.',
  'running.archives_other': '{{count}} archives of fetched files are being written.',
  'running.forwards_one': '{{count}} port forward is in use.',
  'running.forwards_other': '{{count}} port forwards are in use.',
  'running.shares_one': 'Other people are watching {{count}} terminal.',
  'running.shares_other': 'Other people are watching {{count}} terminals.',
  'running.recordings_one': '{{count}} recording is in progress. What has been recorded so far is kept.',
  'running.recordings_other': '{{count}} recordings are in progress. What has been recorded so far is kept.',
  'running.end': 'End',
  'windowLost.message': 'This window had to be restarted',
  'windowLost.crashed': 'Its page crashed. Its sessions were closed.',
  'windowLost.unresponsive': 'Its page stopped answering. Its sessions were closed.',
  'windowLost.browserEnded': 'The browser that displays it ended. Its sessions were closed.',
  'windowLost.ok': 'OK',
  'unsaved.message': 'Discard changes?',
  'unsaved.detail': 'What you entered here will be lost.',
  'unsaved.discard': 'Discard',
  'unsaved.keep': 'Keep editing',
} as const

/**
 * Gives the table out as plain string pairs, without the literal types that `as const` adds.
 */
export function notifyTextBundle(): Record<string, string> {
  // `as const` does not freeze anything at run time, so the copy keeps a caller's changes out of
  // the table that the English translator was built from.
  return { ...NOTIFY_TEXT }
}

/** What somebody who closes something is asked about. Each has a text. */
export type UnfinishedKind =
  | 'terminals'
  | 'macros'
  | 'snippets'
  | 'hosts'
  | 'waiting'
  | 'transfers'
  | 'copies'
  | 'archives'
  | 'forwards'
  | 'shares'
  | 'recordings'

/** The keys as they are asked for: the translator adds the plural form. */
type NotifyKey<Key = keyof typeof NOTIFY_TEXT> = Key extends `${infer Base}_${'one' | 'other'}` ? Base : Key
/** Accepts only keys that have an English text, so that no notification can show a bare key. */
type NotifyTranslator = (key: NotifyKey, vars?: Variables) => string

/**
 * Built once when the module loads and shared as the default translator of the functions below.
 */
export const ENGLISH_NOTIFY = bundleTranslator('en', null, NOTIFY_TEXT)

/** The sync error codes that have a text of their own. */
const SYNC_REASONS = [
  'LOCKED',
  'PASSWORD_CHANGED',
  'UNAUTHORIZED',
  'ACCOUNT_UNKNOWN',
  'DEVICE_REVOKED',
  'ACCOUNT_DELETED',
  'SSO_REQUIRED',
  'SYNC_ITEM_TOO_LARGE',
] as const

/**
 * Both fields are always strings. An empty body means that the title says everything.
 */
export interface NotificationText {
  title: string
  body: string
}

/**
 * Every field is optional, and each kind reads only the few it needs. Several fields change their
 * meaning with the kind, so check the matching case in `notificationText` before filling one in.
 */
export interface NotificationTextParams {
  /**
   * For `app.cutShort` this holds the hosts on which the run had already started. A blank value
   * becomes "a session" in the titles of sessions and terminals, but is simply left out of
   * transfer texts.
   */
  host?: string | null
  /** The name of a file, rule, forward, device, passkey or team, or the version of an update. */
  name?: string | null
  /** The number of events that the notification stands for. */
  count?: number | null
  /**
   * Usually shown as the body. It is the team's name for `team.memberWaiting`, the hosts still
   * waiting for `app.cutShort`, and for `team.removed` a marker that is compared with "deleted"
   * and not shown.
   */
  detail?: string | null
  /** The key of a text that replaces `detail`. */
  detailKey?: NotifyKey | null
  /** The vault, the guest or the records that the text of `detailKey` names. */
  detailName?: string
  /** The number of files in a transfer, which replaces the name if there are several. */
  files?: number
  /**
   * Read only for `session.disconnected`, where it takes precedence over `detail`.
   */
  retrying?: boolean | null
  /**
   * Picks a variant for `session.security`, `transfer.needsAnswer` and `team.accessChanged`.
   * Values that a case does not recognise lead to its general wording and not to an error.
   */
  reason?: string | null
  /**
   * Read for `terminal.command`, `terminal.silence` and `terminal.quiet`. Without it their bodies
   * leave out the time.
   */
  durationMs?: number | null
  /**
   * Zero, null and a missing value all count as success, so a command whose exit code is unknown
   * is reported as finished.
   */
  exitCode?: number | null
  /**
   * Each value is part of a text key, so a new one needs both a title and a body under
   * `terminal.input` in the table.
   */
  waiting?: 'password' | 'passphrase' | 'code' | 'username' | 'hostkey' | null
  /**
   * Compared with `SYNC_REASONS`. It is a free string because codes without a text of their own
   * are accepted too.
   */
  code?: string | null
}

/**
 * Works out the values that several kinds share, then lets the switch pick the texts. The switch
 * has no default: with strict null checks, a kind without a case is a type error, because the
 * function could then end without returning a text. Texts that no case mentions, such as
 * `forward.stopped.needsInput`, can be reached through `detailKey`.
 */
export function notificationText(
  kind: NotificationKind,
  params: NotificationTextParams = {},
  tr: NotifyTranslator = ENGLISH_NOTIFY,
): NotificationText {
  const { reason, exitCode, waiting, files = 1 } = params
  // From two files on, a translated number such as "2 files" takes the place of the name in every
  // case below that shows it. With exactly one file the name is kept.
  const name = files > 1 ? tr('transfer.files', { count: files }) : params.name
  // A missing count stands for a single event, so `app.lockedWithTransfers` without parameters
  // says "1 transfer is still running." A count of 0 is kept as it is.
  const count = params.count ?? 1
  // Cases that put the host in a title use this value. Those that can do without a host read
  // `params.host` instead, so that the fallback does not turn up in their bodies.
  const host = isBlank(params.host) ? tr('fallback.host') : params.host
  // A key wins over a ready-made `detail`. The name is passed even if the text has no place for
  // it: `team.accessChanged.member` ignores it, while `team.accessChanged.vaultAs.edit` with the
  // name "Ops" gives "Ops: you can now edit."
  const detail = params.detailKey
    ? tr(params.detailKey, { name: params.detailName || tr('fallback.guest') })
    : params.detail
  // Testing the type instead of the truth of the value keeps a duration of 0, which is shown as "0
  // s". The translator is passed on so that the units match the language of the sentence around
  // them.
  const duration = typeof params.durationMs === 'number' ? formatDuration(params.durationMs, tr) : null
  // Lets the cases pass on a missing body as it is, since null and undefined both end up as an
  // empty string here.
  const text = (title: string, body?: string | null): NotificationText => ({ title, body: body ?? '' })

  switch (kind) {
    // `??` replaces only a missing detail. An empty string counts as a deliberate choice and
    // leaves the body empty.
    case 'session.disconnected':
      return text(
        tr(`${kind}.title`, { host }),
        params.retrying ? tr(`${kind}.retrying`) : (detail ?? tr(`${kind}.lost`)),
      )
    case 'session.reconnectFailed':
    case 'share.request':
      return text(tr(`${kind}.title`, { host }), detail ?? tr(`${kind}.body`))
    // Only a changed key leaves the connection open for a decision, so it has its own title and
    // body. All other reasons are worded as a refusal, and an unknown or missing one is described
    // as an untrusted key.
    case 'session.security':
      if (reason === 'hostkey-changed') return text(tr(`${kind}.changedTitle`, { host }), tr(`${kind}.changedBody`))
      return text(
        tr(`${kind}.refusedTitle`, { host }),
        tr(reason === 'hostkey-revoked' ? `${kind}.revoked` : `${kind}.untrusted`),
      )
    // Several transfers share one notification without a body, because a single name or host would
    // not describe them all. For one transfer the body is made of whatever is known, such as "2
    // files · web" or just "a.txt".
    case 'transfer.finished':
      return count > 1
        ? text(tr(`${kind}.titleMany`, { count }))
        : text(tr(`${kind}.title`), joined([name, params.host], ' · '))
    // The inner join makes the subject and the outer one adds the cause: "a.txt", "web" and "Disk
    // full" become "a.txt · web: Disk full". Without a host it is "a.txt: Disk full", and without
    // name and host only the cause is left.
    case 'transfer.failed':
      return count > 1
        ? text(tr(`${kind}.titleMany`, { count }), detail)
        : text(tr(`${kind}.title`), joined([joined([name, params.host], ' · '), detail], ': '))
    case 'transfer.needsAnswer':
      if (name && reason === 'edited') return text(tr(`${kind}.title`), tr(`${kind}.edited`, { name }))
      return text(tr(`${kind}.title`), name ? tr(`${kind}.exists`, { name }) : tr(`${kind}.existsAny`))
    case 'forward.stopped':
      return text(tr(`${kind}.title`, { name: name ?? tr('fallback.rule') }), detail)
    case 'forward.autoStarted':
      return text(tr(`${kind}.title`, { name: name ?? tr('fallback.rule') }))
    case 'terminal.command': {
      // Stays null without a duration, so that `joined` drops it and a failed command still shows
      // its exit code. With 125000 ms and exit code 2 the body reads "Ran for 2 min 5 s, exit code
      // 2".
      const ran = duration && tr(`${kind}.ran`, { duration })
      return exitCode
        ? text(tr(`${kind}.failedTitle`, { host }), joined([ran, tr(`${kind}.exitCode`, { code: exitCode })], ', '))
        : text(tr(`${kind}.finishedTitle`, { host }), ran)
    }
    // The body is a sentence about the duration, so it is left empty if the duration is not known.
    case 'terminal.silence':
    case 'terminal.quiet':
      return text(tr(`${kind}.title`, { host }), duration && tr(`${kind}.body`, { duration }))
    case 'terminal.input': {
      // With "code" the keys start with `terminal.input.code`, and without a value the general
      // `terminal.input` texts are used. `as const` keeps the exact key types, which the
      // translator needs to accept the composed keys.
      const input = waiting ? (`${kind}.${waiting}` as const) : kind
      const title = tr(`${input}.title`, { host })
      // A host keeps its name as it is.
      return text(isBlank(params.host) ? capitalize(title) : title, tr(`${input}.body`))
    }
    // The rule name opens this title, so its fallback is the one with a capital letter. A name of
    // spaces counts as missing, which `??` alone would not catch.
    case 'terminal.match':
      return text(tr(`${kind}.title`, { host, name: isBlank(name) ? tr('fallback.ruleStart') : name }), detail)
    case 'session.reconnected':
    case 'terminal.bell':
      return text(tr(`${kind}.title`, { host }))
    // Unlike a bell, these two can bring a message of their own, which becomes the body.
    case 'terminal.agent':
    case 'terminal.remote':
      return text(tr(`${kind}.title`, { host }), detail)
    // A known code has its own explanation and hides `detail`, so `ACCOUNT_DELETED` with the
    // detail "x" shows only that the account was deleted. For other codes the detail is quoted,
    // and if it is missing or empty the general sentence is used.
    case 'sync.failed': {
      // `find` returns the entry of the list and not the given string, so its type is narrow
      // enough to build a valid key.
      const known = SYNC_REASONS.find((code) => code === params.code)
      return text(
        tr(`${kind}.title`),
        known
          ? tr(`${kind}.${known}`, { name: name ?? '' })
          : detail
            ? tr(`${kind}.detail`, { detail })
            : tr(`${kind}.body`),
      )
    }
    case 'account.newDevice':
      return text(tr(`${kind}.title`), tr(`${kind}.body`, { name: name ?? tr('fallback.device') }))
    case 'account.passkeyAdded':
      return text(tr(`${kind}.title`), tr(`${kind}.body`, { name: name ?? tr('fallback.passkey') }))
    case 'team.joined':
      return text(tr(`${kind}.title`, { name: name ?? tr('fallback.team') }))
    // Two names go into the title: the person's from `name` and the team's from `detail`. The body
    // is always the same instruction.
    case 'team.memberWaiting':
      return text(tr(`${kind}.title`, { name: name ?? '', detail: detail ?? tr('fallback.team') }), tr(`${kind}.body`))
    // The title takes `name`. The lists of records in the `sync.rejected` texts are filled from
    // `detailName`, so the two do not get in each other's way.
    case 'sync.rejected':
      return text(tr(`${kind}.title`, { name: name ?? '' }), detail)
    // A declined proposal changes only the title. What happened to the person's access is told by
    // the body, usually a text chosen with `detailKey`.
    case 'team.accessChanged':
      return text(
        tr(reason === 'declined' ? `${kind}.declined` : `${kind}.title`, { name: name ?? tr('fallback.team') }),
        detail,
      )
    // The two titles need different fallbacks: the first starts with the team's name and uses "A
    // team", while the second ends with it and uses "a team".
    case 'team.removed':
      return detail === 'deleted'
        ? text(tr(`${kind}.deletedTitle`, { name: name ?? tr('fallback.teamStart') }), tr(`${kind}.deletedBody`))
        : text(tr(`${kind}.title`, { name: name ?? tr('fallback.team') }), tr(`${kind}.body`))
    // Here `name` is the version. If it is blank, a title without a version is used, so that no
    // gap is left in the sentence.
    case 'app.update':
      return text(isBlank(name) ? tr(`${kind}.titleAny`) : tr(`${kind}.title`, { version: name }), tr(`${kind}.body`))
    // The count goes to the title and the body because the two kinds use it in different places:
    // one has its plural forms in the title, the other in the body.
    case 'app.unfinishedTransfers':
    case 'app.lockedWithTransfers':
      return text(tr(`${kind}.title`, { count }), tr(`${kind}.body`, { count }))
    // Either sentence is left out if its hosts are missing. With "a" in `detail` and "b" in
    // `host`, the body first names a as not reached and then b as started. The braces let the
    // local `waiting` exist beside the parameter of the same name.
    case 'app.cutShort': {
      const waiting = detail && tr(`${kind}.waiting`, { hosts: detail })
      const begun = params.host && tr(`${kind}.begun`, { hosts: params.host })
      return text(tr(`${kind}.title`, { name: name ?? '' }), joined([waiting, begun], ' '))
    }
    // The only kind whose wording comes entirely from the parameters, so nothing is translated
    // here unless the body was given as a `detailKey`.
    case 'app.notice':
      return text(name ?? '', detail)
    case 'app.asRoot':
    case 'app.test':
      return text(tr(`${kind}.title`), tr(`${kind}.body`))
  }
}

/** A text for the lock screen, which reveals only the group of the notification. */
export function publicNotificationText(kind: string, tr: NotifyTranslator = ENGLISH_NOTIFY): NotificationText {
  // Takes any string as the kind, so that a stored record of an unknown kind still gets a title,
  // the one of the app group.
  return { title: tr(`public.${notificationGroupOf(kind)}`), body: '' }
}

/**
 * Shows at most two neighbouring units and leaves out a smaller unit that is zero. Seconds
 * disappear as soon as there is a full hour, so 3725000 ms become "1 h 2 min".
 */
export function formatDuration(ms: number, tr: NotifyTranslator = ENGLISH_NOTIFY): string {
  // Rounding to whole seconds before splitting lets the rest carry over: 59600 ms become 60 s and
  // then "1 min", not "60 s". Negative times, which a clock set back can cause, count as 0.
  const total = Math.max(0, Math.round(ms / 1000))
  const h = Math.floor(total / 3600)
  const m = Math.floor((total % 3600) / 60)
  const s = total % 60
  if (h > 0) return m > 0 ? tr('duration.hm', { h, m }) : tr('duration.h', { h })
  if (m > 0) return s > 0 ? tr('duration.ms', { m, s }) : tr('duration.m', { m })
  return tr('duration.s', { s })
}

/**
 * Limits how much outside text the patterns below have to search. It is far above the length shown
 * because escape sequences and repeated spaces take up room and then disappear.
 */
const OUTSIDE_TEXT_MAX = 4000
/**
 * Matches, in this order, control sequences such as colours, operating system commands such as
 * window titles, and an escape character with at most one character after it. An operating system
 * command without an end runs to the end of the text, so its content is not shown as if it were
 * output.
 */
const ANSI_RE = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^]*?(?:\x07|\x1b\\|$)|[@-Z\\-_]?)/g
/** Control characters, invisible characters, and characters that change the reading direction. */
const UNSAFE_CHARS_RE = /[\u0000-\u001f\u007f-\u009f\u061c\u200b-\u200f\u2028-\u202f\u2060-\u206f\ufeff\ufff9-\ufffb]/g

/** Turns text of a remote program or another person into a single safe line, without secrets. */
export function sanitizeNotificationText(text: string, max = NOTIFICATION_BODY_MAX): string {
  // Escape sequences have to go first: the second pattern also removes the escape character, and
  // would then leave remains such as "[1;31m" in the text. Both put in a space instead of nothing,
  // so that words on either side are not joined.
  const plain = cutText(text, Math.max(max, OUTSIDE_TEXT_MAX)).replace(ANSI_RE, ' ').replace(UNSAFE_CHARS_RE, ' ')
  // Line breaks and runs of spaces become single spaces before the search for secrets. That search
  // has to come before the final cut, because a secret cut in half might no longer be recognised.
  const line = redactSecretsInText(plain.replace(/\s+/g, ' ').trim())
  // The limit includes the ellipsis, hence the cut at one less. Spaces at the cut are removed so
  // that the ellipsis follows a word directly.
  return line.length <= max ? line : `${cutText(line, max - 1).trimEnd()}…`
}

/**
 * The ids are fixed and not translated, unlike the names. On Android the user's settings belong to
 * the channel id, so a changed id would appear as a new channel without them. `satisfies` makes a
 * group without an id a type error.
 */
const CHANNEL_IDS = {
  connection: 'velmarch-connections',
  transfer: 'velmarch-transfers',
  forward: 'velmarch-forwarding',
  terminal: 'velmarch-terminal',
  account: 'velmarch-account',
  app: 'velmarch-app',
} as const satisfies Record<NotificationGroup, string>

/** For platforms on which the user turns off notifications by channel. */
export function notificationChannels(
  tr: NotifyTranslator = ENGLISH_NOTIFY,
): ReadonlyMap<NotificationGroup, { id: string; name: string; description: string }> {
  // Name and description are translated at the time of the call, so a change of language needs a
  // new call to show up in them.
  const channel = (group: NotificationGroup) => ({
    id: CHANNEL_IDS[group],
    name: tr(`channel.${group}.name`),
    description: tr(`channel.${group}.description`),
  })
  // A map keeps the order in which it was filled, so the channels come in the order of
  // `NOTIFICATION_GROUPS`.
  return new Map(NOTIFICATION_GROUPS.map((group) => [group, channel(group)]))
}

/**
 * Needed where a title starts with the fallback for a host: "a session is waiting for input" gets
 * its capital letter here. An empty text stays empty.
 */
function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/**
 * Text made only of spaces counts as blank. The type predicate tells the compiler that a value
 * which is not blank is a string, so callers can use it without another check.
 */
function isBlank(value: string | null | undefined): value is '' | null | undefined {
  return !value?.trim()
}

/**
 * Leaves out null, undefined and empty parts, so no separator is left at the start, at the end or
 * doubled. If nothing remains, the result is an empty string.
 */
function joined(parts: readonly (string | null | undefined)[], separator: string): string {
  return parts.filter(Boolean).join(separator)
}
