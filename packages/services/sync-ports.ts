import type { SnapshotReason } from '#core-model/records/snapshot-records'
import type { AccountPort } from './account.ts'
import type { ServiceContext } from './context.ts'

/** What sync asks for before it removes data, and what it tells when this device may no longer hold some. */
export interface SyncGuard {
  snapshot(reason: SnapshotReason): Promise<unknown>
  vaultAccessLost(vaultId: string): Promise<unknown>
}

type SyncContext = Pick<ServiceContext, 'store' | 'crypto' | 'settings'> & { guard: SyncGuard }

/** Who is on which hosts of one vault: all of them, each time. */
export interface PresenceMessage {
  vaultId: string
  users: { userId: string; entityIds: string[] }[]
}

/** The channel on which the account server speaks unasked. */
export interface RealtimePort {
  /** False while the channel is not open. */
  sendPresence(vaultId: string, entityIds: string[]): boolean
  onPresence(listener: (message: PresenceMessage) => void): () => void
  /** Also when it opens again. */
  onRealtimeOpen(listener: () => void): () => void
}

/** Synchronises with an account server. Once its account has ended, another takes its place. */
export interface SyncPort {
  readonly account: AccountPort
  readonly realtime?: RealtimePort
  start(): unknown
  stop(): unknown
  on(event: 'state', listener: () => void): () => void
}
export type SyncFactory = (context: SyncContext & { onWipe: (code?: string) => Promise<void> }) => SyncPort

/** Synchronises through a shared folder, while no account is signed in. */
export interface FolderSyncPort {
  init(): Promise<unknown>
  /** An account has signed in or ended. */
  follow(): Promise<unknown>
  close(): Promise<unknown>
}
export type FolderSyncFactory = (context: SyncContext & { signedIn: () => Promise<boolean> }) => FolderSyncPort
