import type { SyncReport, SyncState } from '#core-model/account/sync-records'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'
import type { Settings } from '#core-model/settings/settings'
import type { VaultWire } from '#contract/api/vaults'
import type { CryptoProvider } from '#crypto/provider'
import type { RealtimePort, SyncGuard } from '#services/sync-ports'
import type { Store } from '#store/store'
import type { ApiClient } from '../client/api-client.ts'
import type { SessionKeys } from '../client/session-keys.ts'
import type { RealtimeConnector } from './realtime.ts'
import type { ShownOwner, TeamTrust, TeamTrustPorts } from './team-trust.ts'

/** What the stages of a sync run work with, whatever keeps the items: an account server or a shared folder. */
export interface EngineContext {
  /** For reading. */
  readonly store: Store
  readonly crypto: CryptoProvider
  readonly api: Pick<ApiClient, 'sync.pull' | 'sync.push'>
  readonly session: SessionKeys
  /**
   * Names whatever gives the revisions: "account", or one folder. Those of one mean nothing to another, so a vault
   * that changes hands begins anew.
   */
  readonly source: string
  /**
   * Whether an item's versions are numbered one after the other, so that a lower number can only be an older version.
   * Devices that share a folder number theirs side by side.
   */
  readonly isNumberedInOrder: boolean
  /** Items a page, and changes a push. */
  readonly pullLimit: number
  readonly pushBatch: number
  readonly guard?: SyncGuard | undefined
  readonly clock: () => number
  /**
   * A transaction of the store, and the only way by which a stage changes it. Refused once the run's account has ended,
   * or a run that is still under way would bring back what was removed with it.
   */
  readonly write: <Result>(body: (store: Store) => Promise<Result>) => Promise<Result>
  readonly syncCredentials: () => boolean
  readonly syncLogs: () => boolean
  /** Those that can be read now. */
  readonly openVaults: () => Promise<Vault[]>
  /** All that do not belong to this device alone. */
  readonly syncedVaults: () => Promise<Map<string, Vault>>
  readonly teamPolicy: TeamTrust['appliedPolicy']
  readonly mayAddHosts: TeamTrust['mayAddHosts']
  /** Reads the vaults and their keys again. */
  readonly refreshVaults: (report: SyncReport) => Promise<void>
  /** Removes what this device keeps beside an item that sync deletes. */
  readonly dropLocalTraces: (store: Store, itemId: string) => Promise<void>
}

export interface EngineOptions {
  store: Store
  crypto: CryptoProvider
  /** Of the account that is signed in. */
  api: ApiClient
  session: SessionKeys
  settings: () => Settings
  /** Without one the server is only polled. */
  realtime?: RealtimeConnector | undefined
  guard?: SyncGuard | undefined
  teamTrust?: ((ports: TeamTrustPorts) => TeamTrust) | undefined
  serverUrl?: string | undefined
  deviceId?: (() => Promise<string>) | undefined
  appVersion?: string | undefined
  clock?: (() => number) | undefined
  /**
   * Runs within each reading of the vaults, with those that the server lists. It may ask for another reading, but not
   * wait for it. A failure is logged.
   */
  afterTrustRefresh?: ((vaults: readonly VaultWire[]) => Promise<void>) | undefined
  /** The account has ended on this device, whose data is already detached from it. */
  onWipe?: ((code: string) => unknown) | undefined
  /** Called once. Sync waits until `session.needsPassword` is false again. */
  onPasswordChanged?: (() => unknown) | undefined
  timing?: Partial<EngineTiming> | undefined
}

export interface EngineTiming {
  /** 0: no poll. */
  pollIntervalMs: number
  /** From a local change to its push, at least. */
  pushDelayMs: number
  /** Between two pushes that nobody asked for. */
  pushIntervalMs: number
  /** From the server's word of a change to the pull. */
  pullDelayMs: number
  /** After which the list of vaults is read again. */
  vaultRefreshMs: number
  minBackoffMs: number
  maxBackoffMs: number
  pullLimit: number
  pushBatch: number
}

/** Account sync of one profile. `createSyncEngine` makes it. */
export interface SyncEngine extends RealtimePort {
  /** Begins with a run. */
  start(): void
  /** A run that is under way finishes. It can start again. */
  stop(): void
  /** Stops for good. */
  dispose(): void
  readonly state: SyncState
  onState(listener: (state: SyncState) => void): () => void
  /** The run that `start` began. */
  readonly first: Promise<SyncReport> | undefined
  /** Never fails. Whoever asks while a run is under way shares the next one. */
  syncNow(): Promise<SyncReport>
  /** Local changes that are not pushed yet. */
  pendingCount(): Promise<number>

  /** The next run reads the list of vaults again. */
  markVaultsStale(): void
  refreshVaults(report?: SyncReport): Promise<void>

  resolveHeld(choice: 'apply' | 'keep'): Promise<void>

  /** Gives the number of chunks that were missing here. */
  downloadLog(logId: string, vaultId: string, chunkCount: number): Promise<number>

  /** For the team flows. What the person decides goes through the engine, which syncs afterwards. */
  readonly trust: TeamTrust
  teamTrust(): Promise<TeamTrustView[]>
  acceptTeam(teamId: string, shown?: ShownOwner): Promise<void>
  acceptVault(vaultId: string): Promise<void>
  acceptOwnerKeyChange(teamId: string, fingerprint: string): Promise<void>
  keepOwnerKey(teamId: string): Promise<void>
  compareOwnerKeyAgain(teamId: string, fingerprint: string): Promise<void>
  /** `onlyGone`: refused while the server still lists the team. */
  removeTeamLocally(teamId: string, onlyGone: boolean): Promise<void>
}
