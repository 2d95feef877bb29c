import type { SyncReport, SyncState } from '#core-model/account/sync-records'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { DevicePolicyItem } from '#core-model/policy/policy-catalogue'
import type { Vault } from '#core-model/records/entities'
import type { Settings } from '#core-model/settings/settings'
import type { VaultWire } from '#contract/api/vaults'
import type { CryptoProvider } from '#crypto/provider'
import type { RealtimePort, SyncGuard } from '#services/account/sync-ports'
import type { Store } from '#store/store'
import type { ApiClient } from '../client/api-client.ts'
import type { SessionKeys } from '../client/session-keys.ts'
import type { TrustState } from '../team-trust/state.ts'
import type { RealtimeConnector } from './realtime.ts'

/** What the stages of a sync run work with, whether an account server or a shared folder stores the items. */
export interface EngineContext {
  /** For reading only. Changes go through `write`. */
  readonly store: Store
  readonly crypto: CryptoProvider
  readonly api: Pick<ApiClient, 'sync.pull' | 'sync.push'>
  readonly session: SessionKeys
  /**
   * Identifies what assigned the revisions: "account", or one folder. They mean nothing to another source, so a vault
   * that moves between them starts again.
   */
  readonly source: string
  /**
   * Whether the versions of an item are numbered consecutively, so that a lower number is always an older version.
   * Devices that share a folder assign their numbers independently.
   */
  readonly isNumberedInOrder: boolean
  /** Items per page and changes per push. */
  readonly pullLimit: number
  readonly pushBatch: number
  readonly guard?: SyncGuard | undefined
  readonly clock: () => number
  /**
   * Runs a transaction, which is the only way in which a stage may change the store. Throws once the run's account has
   * ended, so that a run in progress does not restore what was removed with it.
   */
  readonly write: <Result>(body: (store: Store) => Promise<Result>) => Promise<Result>
  readonly syncCredentials: () => boolean
  readonly syncLogs: () => boolean
  /** The vaults that can be read now. */
  readonly openVaults: () => Promise<Vault[]>
  /** All vaults except those that belong to this device only. */
  readonly syncedVaults: () => Promise<Map<string, Vault>>
  readonly teamPolicy: (teamId: string) => readonly Pick<DevicePolicyItem, 'key' | 'value'>[]
  /** Whether this account may add hosts to the team's vaults. */
  readonly mayAddHosts: (teamId: string) => boolean
  /** Whether the team allows copies of its items in other vaults. */
  readonly mayCopyOut: (teamId: string) => boolean
  /** Loads the vaults and their keys again. */
  readonly refreshVaults: (report: SyncReport) => Promise<void>
  /** Removes the content of a log, which this device stores separately. */
  readonly dropLogContent: (store: Store, itemId: string) => Promise<void>
}

export interface EngineOptions {
  store: Store
  crypto: CryptoProvider
  /** Uses the session of the signed-in account. */
  api: ApiClient
  session: SessionKeys
  settings: () => Settings
  /** If there is none, the server is only polled. */
  realtime?: RealtimeConnector | undefined
  guard?: SyncGuard | undefined
  serverUrl?: string | undefined
  deviceId?: (() => Promise<string>) | undefined
  appVersion?: string | undefined
  clock?: (() => number) | undefined
  /** Runs before items are exchanged. If it fails, so does the run. */
  beforeItems?: (() => Promise<void>) | undefined
  /**
   * Runs each time that the vaults are loaded, with the server's list. It may request another refresh, but must not
   * wait for it. Errors are logged.
   */
  afterTrustRefresh?: ((vaults: readonly VaultWire[]) => Promise<void>) | undefined
  /** Called when the account has ended on this device. Its data has already been detached from it. */
  onWipe?: ((code: string) => unknown) | undefined
  /** Whether the server, which does not know the session, has the account with its current password. */
  isAccountKnown?: (() => Promise<boolean>) | undefined
  /** Called when sync begins to wait for the password, and when it goes on without. */
  onNeedsPassword?: ((needsPassword: boolean) => unknown) | undefined
  timing?: Partial<EngineTiming> | undefined
}

export interface EngineTiming {
  /** 0 turns polling off. */
  pollIntervalMs: number
  /** The shortest delay between a local change and its push. */
  pushDelayMs: number
  /** The shortest interval between two automatic pushes. */
  pushIntervalMs: number
  /** The delay between the server's notification of a change and the pull. */
  pullDelayMs: number
  /** How often the list of vaults is loaded again. */
  vaultRefreshMs: number
  minBackoffMs: number
  maxBackoffMs: number
  pullLimit: number
  pushBatch: number
}

/** Account sync of one profile. Created by `createSyncEngine`. */
export interface SyncEngine extends RealtimePort {
  /** Starts with a run. */
  start(): void
  /** A run in progress finishes. The engine can be started again. */
  stop(): void
  /** Stops for good. */
  dispose(): void
  readonly state: SyncState
  onState(listener: (state: SyncState) => void): () => void
  /** The run that `start` began. */
  readonly first: Promise<SyncReport> | undefined
  /** Never rejects. Calls during a run share the next one. */
  syncNow(): Promise<SyncReport>
  /** Local changes that are not pushed yet. History waits for its next batch, and does not count. */
  pendingCount(): Promise<number>

  /** Makes the next run load the list of vaults again. */
  markVaultsStale(): void
  refreshVaults(report?: SyncReport): Promise<void>

  resolveHeld(choice: 'apply' | 'keep'): Promise<void>

  /** Returns the number of chunks that were missing on this device. */
  downloadLog(logId: string, vaultId: string, chunkCount: number): Promise<number>

  /** What this device knows about the account's teams. */
  readonly trust: TrustState
  teamTrust(): Promise<TeamTrustView[]>
  /** Carries out a decision of the person about a team, and then syncs, so that it takes effect. */
  decide(decision: (trust: TrustState) => Promise<void>): Promise<void>
  /** With `onlyGone`, throws if the server still lists the team. */
  removeTeamLocally(teamId: string, onlyGone: boolean): Promise<void>
}
