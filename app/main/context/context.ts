import type { SyncState } from '#core-model/account/sync-records'
import type { Settings } from '#core-model/settings/settings'
import type { CoreClient } from '#rpc/client'
import type { VelmarchApp } from '#services/app'
import type { LinkedConnect, SessionDeps } from '#sessions/connect/ports'
import type { SessionExtras } from '#sessions/typing/session-extras'
import type { SessionManager } from '#sessions/session/manager'
import type { ChangeEvent } from '#store/types'
import type { PromptBroker } from '../ipc/prompt-broker.ts'
import type { StreamBridge } from '../ipc/stream-bridge.ts'
import type { AppContainerOptions, Question } from './options.ts'

/**
 * All that a service knows of its profile. A service is created before the profile opens, and subscribes to what it
 * needs.
 */
export interface ProfileContext {
  readonly options: AppContainerOptions
  /** Available while the app lock is locked. Throws until the profile has opened. */
  readonly app: VelmarchApp
  readonly hasApp: boolean
  /** True as soon as closing begins. */
  readonly isClosed: boolean
  /** True also while the profile is not open. */
  isLocked(): boolean

  /** Null for a host that is not linked to the person's ssh config. */
  linkedConnect(hostId: string): Promise<LinkedConnect | null>

  /** These two start the core if it is not running. */
  core(): Promise<CoreClient>
  sessions(): Promise<SessionManager>
  /** These two never start the core. */
  readonly liveSessions: SessionManager | undefined
  readonly liveExtras: SessionExtras | undefined
  readonly bridge: StreamBridge
  /** The page in which a session, or the connect of a file pane, is shown. */
  pageOf(progressId: string): number | undefined
  readonly prompts: PromptBroker

  /** Asks in a message box of the main process. It waits for the unlock, and never shows above the lock screen. */
  confirm(question: Question): Promise<boolean>
  /** Tells of what nobody has asked for, without taking a key of somebody who types. Returns whether they accept the offer. */
  notify(notice: Question): Promise<boolean>

  /** Listeners run in the order of subscription, and a failure is only logged. A subscription ends with the profile. */
  on<Name extends keyof ProfileEvents>(event: Name, listener: (...args: ProfileEvents[Name]) => unknown): () => void
  /** The steps of a stage run one after the other, in the order of registration. */
  onClose(stage: ClosingStage, step: () => unknown): void
}

export interface ProfileEvents {
  /** Comes once, before the first `unlocked`. A profile with a PIN opens locked. */
  opened: [app: VelmarchApp]
  /** Comes once, when a window shows the open profile: for work that reads the whole library and can wait. */
  shown: [app: VelmarchApp]
  /** Comes again after a wrong passphrase. */
  locked: []
  unlocked: []
  settingsChanged: [settings: Settings, previous: Settings]
  entitiesChanged: [change: ChangeEvent]
  /** The policies of the account's teams have changed on this device. */
  policiesChanged: []
  /** The person has lost the access to a team's vault. */
  accessEnded: [vaultId: string]
  /** The state of sync: once after `opened`, and at every change. */
  syncState: [state: SyncState]
  /** The account was removed from this device; the profile stays, without one. The code is null after a sign-out. */
  accountEnded: [code: string | null]

  /** A window's page has loaded, for the first time or again. */
  pageReady: [pageId: number]
  /** The page has closed, crashed or begun to reload. The emitter waits for the listeners. */
  pageLost: [pageId: number]

  /** Comes before the first session, and after a crash of the core when it is needed again. */
  sessionsMade: [wiring: SessionWiring]
  /** Comes at a crash of the core, and on closing, which waits for the listeners. */
  sessionsDropped: []
  /** Comes before `sessionsDropped`. */
  coreCrashed: []
  /** The channel stays open until the listeners have finished. */
  sftpClosing: [sftpId: string]
}

export interface SessionWiring {
  manager: SessionManager
  core: CoreClient
  deps: SessionDeps
  extras: SessionExtras
  /** Listeners added to the members above put their unsubscribe functions here. */
  offs: (() => void)[]
}

/**
 * - "services": connections are still open, so that what is cancelled can clean up on its host.
 * - "sessions": the session layer.
 * - "storage": nothing else runs, and what is left is written. The database closes after it.
 */
export const CLOSING_ORDER = ['services', 'sessions', 'storage'] as const
export type ClosingStage = (typeof CLOSING_ORDER)[number]
