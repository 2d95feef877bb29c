import { z } from 'zod'
import { EntityType } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { ConnectProgress } from '#core-model/connect/connect-progress'
import { LockState } from '#core-model/settings/lock-state'
import { NOTIFICATION_ACTIONS, NotificationSource } from '#core-model/notifications/notifications'
import { PromptRequestMessage, PromptRespondMessage } from '#core-model/connect/prompts'
import { FolderSyncStatus, SyncState } from '#core-model/account/sync-records'
import { isTerminalReport } from '#core-model/terminal/reports'
import { coreNotifications } from '#rpc/methods/events'
import { LogLevel, RpcErrorData } from '#rpc/types'
import type { EventChannel, SendChannel } from './channels.ts'
import { Bytes, ProgressId, type Schema, SessionId, UInt } from './conventions.ts'
import { FleetRunView, MacroView, TerminalRunView, PullView, PushView } from './views/fleet.ts'
import { FwdStatus } from './views/forwards.ts'
import { APP_SHOW_TARGETS, ActionId } from './views/menu.ts'
import { DiscoveryState, PresenceState } from './views/network.ts'
import { NotificationId, NotificationsSnapshot, NotifyTriggerId } from './views/notifications.ts'
import { ProfileStatus } from './views/profiles.ts'
import { RecordingStateView } from './views/recordings.ts'
import { LeftBehind, SessionState, TerminalUploadEvent } from './views/sessions.ts'
import { SettingsView } from './views/settings.ts'
import { ShareId, ShareStateView } from './views/share.ts'
import { SshConfigLinkState } from './views/ssh-config.ts'
import { WindowState } from './views/window.ts'

/** A message without data. */
const Signal = z.object({})

const sends = {
  'session.write': z.object({
    sessionIds: z.array(SessionId).min(1).max(16),
    data: z.string(),
    /** The session in which the person types, if several get the input. */
    sourceId: SessionId.optional(),
  }),
  'session.writeBytes': z.object({ sessionId: SessionId, data: Bytes }),
  /** The terminal answers a program, which may wait for that. */
  'session.report': z.object({ sessionId: SessionId, data: z.string().refine(isTerminalReport) }),
  'session.typeSavedPassword': z.object({ sessionId: SessionId }),
  'session.ack': z.object({ sessionId: SessionId, bytes: UInt }),
  'prompt.respond': PromptRespondMessage,
  'log.write': z.object({
    records: z
      .array(
        z.object({
          ts: z.number(),
          level: LogLevel,
          name: boundedText(80),
          msg: boundedText(4000),
          attrs: z.unknown().optional(),
        }),
      )
      .min(1)
      .max(50),
  }),
  /** A key, a click, a touch or scrolling of the person. Nothing else delays the automatic lock. */
  'lock.activity': Signal,
} satisfies Record<SendChannel, Schema>

const events = {
  'session.data': z.object({
    sessionId: SessionId,
    data: Bytes,
    /** The first output after a reconnect. States that would tell are not sent while the application is locked. */
    isNextShell: z.boolean().optional(),
    /** The last shell ended with its connection, and whatever ran in it. */
    wasCutOff: z.boolean().optional(),
  }),
  'session.state': z.object({
    sessionId: SessionId,
    state: SessionState,
    error: RpcErrorData.optional(),
    /** The number of the scheduled or running attempt. */
    attempt: z.int().optional(),
    /** The quick attempts are used up, and further ones follow at a steady interval. */
    steady: z.boolean().optional(),
    endedAt: z.number().optional(),
    exitCode: z.int().optional(),
    exitSignal: z.string().optional(),
    cwd: z.string().optional(),
    title: z.string().optional(),
  }),
  /** The connection dropped within a line that the person was typing, and the rest of it is not sent. */
  'session.cutLine': z.object({ sessionId: SessionId, isCut: z.boolean() }),
  /** A key or paste was not sent, because the host's charset lacks the character. */
  'session.unsent': z.object({ sessionId: SessionId, character: z.string(), charset: z.string() }),
  /** All sessions and file channels whose host was edited since, and now leads to another machine or account. */
  'session.leftBehind': LeftBehind,
  /** Null means that the attempt is no longer tracked. */
  'session.progress': z.object({ id: ProgressId, progress: ConnectProgress.nullable() }),
  'session.recording': z.object({ sessionId: SessionId, state: RecordingStateView.nullable() }),
  'recordings.changed': Signal,
  'prompt.request': PromptRequestMessage,
  /** The question no longer needs an answer. Also sent while the application is locked, because it reveals nothing. */
  'prompt.withdrawn': z.object({ promptId: z.string().min(1) }),
  'auth.touch': z.object({
    connId: z.string().min(1),
    hop: UInt,
    keyRef: z.string(),
    sessionId: SessionId.optional(),
    keyLabel: z.string().optional(),
  }),
  /** The login for this host could not be saved, although the person had asked for it. */
  'auth.unsaved': z.object({ label: z.string() }),
  'terminal.upload': TerminalUploadEvent,
  'terminal.menuAction': z.object({ paneId: boundedText(200).min(1), id: boundedText(32).min(1) }),

  /** A file channel has ended with its connection, is no longer tried again, or is open again. */
  'sftp.state': z.object({ sftpId: z.string().min(1), isOpen: z.boolean(), isReturning: z.boolean().optional() }),
  'fs.removing': coreNotifications['fs.removing'].params,
  'xfer.progress': coreNotifications['xfer.progress'].params,
  'xfer.done': coreNotifications['xfer.done'].params,
  /** How many unfinished transfers have left their list by themselves. */
  'xfer.swept': z.object({ count: UInt }),
  'fwd.state': FwdStatus,
  'push.state': PushView,
  'pull.state': PullView,
  'fleet.run.state': FleetRunView,
  'macro.state': MacroView,
  'snippets.ran': TerminalRunView,
  /** The startup command that waits for the first prompt of a terminal; null if none does any more. */
  'snippets.waits': z.object({ sessionId: SessionId, name: z.string().nullable() }),
  'discovery.state': DiscoveryState,
  'presence.state': PresenceState,
  'sshConfig.changed': SshConfigLinkState,
  'share.state': ShareStateView,
  'share.output': z.object({ shareId: ShareId, data: Bytes }),
  'share.controlRequest': z.object({ shareId: ShareId, userId: z.string(), name: z.string() }),

  /** Without ids, all records of these types have changed. */
  'entities.changed': z.object({
    types: z.array(EntityType),
    ids: z.array(z.string()),
    /** The new ids of records that have moved to another vault, and of vaults that were replaced, by their old ids. */
    moved: z.record(z.string(), z.string()).optional(),
  }),
  /** An edit has changed the same as that of somebody else. The version that is not in the record has the other name. */
  'entities.clashed': z.object({
    id: z.string(),
    name: z.string(),
    other: z.string(),
    isCopied: z.boolean(),
    isOwn: z.boolean(),
  }),
  'settings.changed': SettingsView,
  /** Another account is signed in, or none, or it has new keys. Earlier answers about it no longer hold. */
  'account.changed': Signal,
  'sync.state': SyncState,
  'folderSync.status': FolderSyncStatus,
  'lock.state': LockState,
  'profile.state': ProfileStatus,
  'security.passwordLeaked': z.object({
    context: z.enum(['signup', 'change', 'recover', 'sso-signup']),
    count: z.int().min(1),
  }),

  'app.command': z.object({ actionId: ActionId }),
  'app.show': z.object({ target: z.enum(APP_SHOW_TARGETS) }),
  'window.state': WindowState,
  /** One was started. */
  'window.screenReader': Signal,
  'link.pending': Signal,
  'cli.pending': Signal,
  'notifications.changed': NotificationsSnapshot,
  'notifications.activate': z.object({
    id: NotificationId,
    action: z.enum(NOTIFICATION_ACTIONS).nullable(),
    source: NotificationSource,
  }),
  'notifications.triggersChanged': z.object({ sessionId: SessionId, triggers: z.array(NotifyTriggerId) }),
} satisfies Record<EventChannel, Schema>

/** Messages from windows that have no response. */
export const sendContract: Readonly<Record<SendChannel, Schema>> = sends
/** Events for windows. They are validated, but sent unchanged. */
export const eventContract: Readonly<Record<EventChannel, Schema>> = events

export type SendPayload<C extends SendChannel> = z.output<(typeof sends)[C]>
export type EventPayload<E extends EventChannel> = z.output<(typeof events)[E]>
