import type { FolderSyncStatus, SyncReport, SyncState } from '#core-model/account/sync-records'
import type { SnapshotReason } from '#core-model/records/snapshot-records'
import type { AccountPort } from './account.ts'
import type { ServiceContext } from '../context.ts'

/** Called by sync before it removes data, and when this device may no longer store a vault. */
export interface SyncGuard {
  snapshot(reason: SnapshotReason): Promise<unknown>
  vaultAccessLost(vaultId: string): Promise<unknown>
  /** Called once nothing of the vault can be opened any more. What was opened before has to end. */
  vaultAccessEnded(vaultId: string): void
}

type BaseContext = Pick<ServiceContext, 'store' | 'crypto' | 'settings'> & { guard: SyncGuard }
export interface SyncContext extends BaseContext {
  /** Called when the account has ended on this device. */
  onWipe: (code?: string) => Promise<void>
  /** Pauses folder sync while an account takes over the profile's data. */
  whileSigningIn: <Result>(step: () => Promise<Result>) => Promise<Result>
}

/** The complete list of people who are active in one vault, and on which hosts. */
export interface PresenceMessage {
  vaultId: string
  users: { userId: string; entityIds: string[] }[]
}

/** The connection on which the account server sends notifications. */
export interface RealtimePort {
  /** Returns false if the connection is not open. */
  sendPresence(vaultId: string, entityIds: string[]): boolean
  /** The listener is first called with the latest messages. */
  onPresence(listener: (message: PresenceMessage) => void): () => void
  /** Called each time that the connection opens. */
  onRealtimeOpen(listener: () => void): () => void
}

/** The conditions that the host of a shared session sets at the relay. */
export interface RelayTerms {
  expiresAt: number
  readOnly: boolean
}

/** One side's connection to a shared session. It does not reconnect. */
export interface RelaySocket {
  /** Throws once the socket is closing. */
  send(text: string): void
  /** The number of bytes that have not been sent yet. */
  readonly unsent: number
  close(code: number, reason: string): void
  /** May be called once. Delivers earlier messages first. */
  listen(listener: RelayListener): void
}
export interface RelayListener {
  onMessage(text: string): void
  /** Also called after this side's `close`. */
  onClose(code: number): void
}

/** Connects to the relay of the account's server. Only hosts set terms. */
export interface RelayPort {
  openRelay(shareSessionId: string, terms?: RelayTerms): Promise<RelaySocket>
}

/** Account sync. After its account has ended, a new instance replaces it. */
export interface SyncPort {
  readonly account: AccountPort
  readonly realtime?: RealtimePort
  readonly relay?: RelayPort
  start(): unknown
  stop(): unknown
  on(event: 'state', listener: (state: SyncState) => void): () => void
}
export type SyncFactory = (context: SyncContext) => SyncPort

/** The state of a folder that the person has chosen for sync. */
export interface FolderInspection {
  /** Whether other devices already sync with this folder. */
  joins: boolean
  createdAt: number | null
}

/** Folder sync, which is active while no account is signed in. */
export interface FolderSyncPort {
  init(): Promise<unknown>
  /** Pauses sync until `follow` is called, whether or not an account is signed in. */
  pause(): Promise<unknown>
  /** Called when an account has signed in or ended. */
  follow(): Promise<unknown>
  close(): Promise<unknown>

  /** Whether folder sync is turned on and running. */
  readonly isOn: boolean
  status(): FolderSyncStatus
  inspect(location: string): Promise<FolderInspection>
  /** `label` is the folder's path for display. */
  enable(input: { location: string; label: string; passphrase: string }): Promise<FolderSyncStatus>
  disable(): Promise<void>
  syncNow(): Promise<SyncReport>
  resolveHeld(choice: 'apply' | 'keep'): Promise<void>
  onState(listener: (state: SyncState) => void): () => void
  onStatus(listener: (status: FolderSyncStatus) => void): () => void
}
export type FolderSyncFactory = (context: BaseContext & { signedIn: () => Promise<boolean> }) => FolderSyncPort
