import type { AccountStatus } from '#core-model/account/account-records'
import type { DeviceInfo, KdfParams } from '#contract/api/values'
import type { AccountKeys, KdfCost } from '#crypto/kdf'
import type { CryptoProvider } from '#crypto/provider'
import type { Store } from '#store/store'
import type { ApiClient } from '../client/api-client.ts'
import type { SessionKeys } from '../client/session-keys.ts'
import type { SyncEngine } from '../items/context.ts'
import type { TrustState } from '../team-trust/state.ts'
import type { AccountMeta } from './record.ts'

/** What the account flows work with: the signed-in account, and the servers. */
export interface AccountContext {
  readonly store: Store
  readonly crypto: CryptoProvider
  readonly session: SessionKeys
  /** The cost of hashing a new password. */
  readonly kdfCost: KdfCost
  /** The lowest cost that is accepted from a server. */
  readonly kdfFloor: KdfCost
  readonly clock: () => number
  /** This device, as it is registered with the server. */
  device(): Promise<DeviceInfo>

  /** This and the next one reject if nobody is signed in. */
  account(): Promise<AccountMeta>
  /** The client for the account's server, with the current session. */
  api(): Promise<ApiClient>
  /**
   * A client for any server, with this token or without a session. The saved token must only be sent to the account's
   * own server.
   */
  apiAt(serverUrl: string, token?: string): ApiClient
  /** The saved hashing parameters of this account's password. Undefined if the account is not saved. */
  knownKdf(email: string, serverUrl: string): Promise<KdfParams | undefined>

  /** Changes the latest saved version of the account. Rejects if the account has been removed from the device. */
  update(change: Partial<AccountMeta>): Promise<AccountMeta>
  /** Signs the account in on this device, and stores all its data. Both keys are copied. */
  establish(account: AccountMeta, keys: AccountKeys): Promise<AccountStatus>
  /** Adds the keys that were derived from the password to the session. They are copied. */
  holdKeys(keys: AccountKeys): void
  /**
   * Runs a step that replaces the session while no sync run is active: a run with the old session would assume that the
   * account has ended. Sync continues afterwards.
   */
  withoutSync<Result>(step: () => Promise<Result>): Promise<Result>
  /** For a step that signs in again or ends the account. Sync continues only if it fails. */
  endSync<Result>(step: () => Promise<Result>): Promise<Result>
  engine(): SyncEngine | undefined
  /** This and the next one reject if nobody is signed in. */
  requireEngine(): Promise<SyncEngine>
  /** The verified state of the account's teams, which is needed to sign changes. */
  trust(): Promise<TrustState>
}
