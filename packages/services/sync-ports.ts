import type { FolderSyncStatus, SyncReport, SyncState } from '#core-model/account/sync-records'
import type { SnapshotReason } from '#core-model/records/snapshot-records'
import type { AccountPort } from './account.ts'
import type { ServiceContext } from './context.ts'

/** What sync asks for before it removes data, and what it tells when this device may no longer hold some. */
export interface SyncGuard {
  snapshot(reason: SnapshotReason): Promise<unknown>
  vaultAccessLost(vaultId: string): Promise<unknown>
}

type BaseContext = Pick<ServiceContext, 'store' | 'crypto' | 'settings'> & { guard: SyncGuard }
export interface SyncContext extends BaseContext {
  /** The account has ended on this device. */
  onWipe: (code?: string) => Promise<void>
  /** What synchronises without an account rests while one takes the profile's data in. */
  whileSigningIn: <Result>(step: () => Promise<Result>) => Promise<Result>
}

/** Who is on which hosts of one vault: all of them, each time. */
export interface PresenceMessage {
  vaultId: string
  users: { userId: string; entityIds: string[] }[]
}

/** The channel on which the account server speaks unasked. */
export interface RealtimePort {
  /** False while the channel is not open. */
  sendPresence(vaultId: string, entityIds: string[]): boolean
  /** Begins with what the server has said already. */
  onPresence(listener: (message: PresenceMessage) => void): () => void
  /** Also when it opens again. */
  onRealtimeOpen(listener: () => void): () => void
}

/** What the host of a shared session tells the relay. */
export interface RelayTerms {
  expiresAt: number
  readOnly: boolean
}

/** One side's connection to a shared session. It is never opened again. */
export interface RelaySocket {
  /** Fails once the socket is closing. */
  send(text: string): void
  /** The bytes that have not left this computer yet. */
  readonly unsent: number
  close(code: number, reason: string): void
  /** Once. Whatever has come before it is told first. */
  listen(listener: RelayListener): void
}
export interface RelayListener {
  onMessage(text: string): void
  /** Also after the own `close`. */
  onClose(code: number): void
}

/** Reaches the relay of the account's server. Only a host has terms. */
export interface RelayPort {
  openRelay(shareSessionId: string, terms?: RelayTerms): Promise<RelaySocket>
}

/** Synchronises with an account server. Once its account has ended, another takes its place. */
export interface SyncPort {
  readonly account: AccountPort
  readonly realtime?: RealtimePort
  readonly relay?: RelayPort
  start(): unknown
  stop(): unknown
  on(event: 'state', listener: (state: SyncState) => void): () => void
}
export type SyncFactory = (context: SyncContext) => SyncPort

/** What a folder that a person has chosen holds already. */
export interface FolderInspection {
  /** Other devices sync through it. */
  joins: boolean
  createdAt: number | null
}

/** Synchronises through a shared folder, while no account is signed in. */
export interface FolderSyncPort {
  init(): Promise<unknown>
  /** Until `follow`, whoever is signed in. */
  pause(): Promise<unknown>
  /** An account has signed in or ended. */
  follow(): Promise<unknown>
  close(): Promise<unknown>

  /** Whether it is turned on and runs. */
  readonly isOn: boolean
  status(): FolderSyncStatus
  inspect(location: string): Promise<FolderInspection>
  /** `label` is the folder as the person knows it. */
  enable(input: { location: string; label: string; passphrase: string }): Promise<FolderSyncStatus>
  disable(): Promise<void>
  syncNow(): Promise<SyncReport>
  resolveHeld(choice: 'apply' | 'keep'): Promise<void>
  onState(listener: (state: SyncState) => void): () => void
  onStatus(listener: (status: FolderSyncStatus) => void): () => void
}
export type FolderSyncFactory = (context: BaseContext & { signedIn: () => Promise<boolean> }) => FolderSyncPort
