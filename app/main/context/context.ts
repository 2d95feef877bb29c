import type { SyncState } from '#core-model/account/sync-records'
import type { Settings } from '#core-model/settings/settings'
import type { CoreClient } from '#rpc/client'
import type { VelmarchApp } from '#services/app'
import type { SessionDeps } from '#sessions/connect/ports'
import type { SessionExtras } from '#sessions/extras/extras'
import type { SessionManager } from '#sessions/session/manager'
import type { ChangeEvent } from '#store/types'
import type { PromptBroker } from '../ipc/prompt-broker.ts'
import type { StreamBridge } from '../ipc/stream-bridge.ts'
import type { AppContainerOptions, Question } from './options.ts'

/** All that a service knows of its profile. It is built before the profile opens, and subscribes to what it needs. */
export interface ProfileContext {
  readonly options: AppContainerOptions
  /** Also while the app lock is locked. Throws until the profile has opened. */
  readonly app: VelmarchApp
  readonly hasApp: boolean
  /** From the moment closing begins. */
  readonly isClosed: boolean
  /** Also as long as the profile is not open. */
  isLocked(): boolean

  /** Both start the core if need be. */
  core(): Promise<CoreClient>
  sessions(): Promise<SessionManager>
  /** Neither starts the core. */
  readonly liveSessions: SessionManager | undefined
  readonly liveExtras: SessionExtras | undefined
  readonly bridge: StreamBridge
  readonly prompts: PromptBroker

  /** A message box of the main process. It waits for the unlock, and never lies above the lock screen. */
  confirm(question: Question): Promise<boolean>

  /** Listeners run in the order they came, and a failure is only logged. A subscription ends with the profile. */
  on<Name extends keyof ProfileEvents>(event: Name, listener: (...args: ProfileEvents[Name]) => unknown): () => void
  /** The steps of a stage run one after the other, in the order they came. */
  onClose(stage: ClosingStage, step: () => unknown): void
}

export interface ProfileEvents {
  /** Once, and before the first `unlocked`. A profile with a PIN opens locked. */
  opened: [app: VelmarchApp]
  /** Again after a wrong passphrase. */
  locked: []
  unlocked: []
  settingsChanged: [settings: Settings, previous: Settings]
  entitiesChanged: [change: ChangeEvent]
  /** How sync stands: once after `opened`, and at every change. */
  syncState: [state: SyncState]
  /** The account has left this device, and the profile goes on by itself. The code is null after a sign-out. */
  accountEnded: [code: string | null]

  /** A window's page has loaded, for the first time or again. */
  pageReady: [pageId: number]
  /** It has closed, crashed or begun to reload. The listeners are waited for. */
  pageLost: [pageId: number]

  /** Before the first session. After a crash of the core it comes again, at the next need. */
  sessionsMade: [wiring: SessionWiring]
  /** At a crash of the core, and at the close, which waits for the listeners. */
  sessionsDropped: []
  /** Before `sessionsDropped`. */
  coreCrashed: []
  /** The channel stays open until the listeners have ended. */
  sftpClosing: [sftpId: string]
}

export interface SessionWiring {
  manager: SessionManager
  core: CoreClient
  deps: SessionDeps
  extras: SessionExtras
  /** Whoever subscribes to the members above adds the unsubscribe function here. */
  offs: (() => void)[]
}

/**
 * - "services": connections are still open, so that what is cancelled can clean up on its host.
 * - "sessions": the session layer.
 * - "storage": nothing happens any more, and what is left is written. The database closes after it.
 */
export const CLOSING_ORDER = ['services', 'sessions', 'storage'] as const
export type ClosingStage = (typeof CLOSING_ORDER)[number]
