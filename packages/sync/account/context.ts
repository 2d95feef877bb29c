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

/** What the flows of an account work with: who is signed in here, and the servers they speak to. */
export interface AccountContext {
  readonly store: Store
  readonly crypto: CryptoProvider
  readonly session: SessionKeys
  /** Of new passwords. */
  readonly kdfCost: KdfCost
  /** The least that a server may ask for. */
  readonly kdfFloor: KdfCost
  readonly clock: () => number
  /** This device, as the server knows it. */
  device(): Promise<DeviceInfo>

  /** This and the next fail while nobody is signed in. */
  account(): Promise<AccountMeta>
  /** The account's server, in the session of the moment. */
  api(): Promise<ApiClient>
  /** Any server, in the session of this token or in none: a saved token is for its own server alone. */
  apiAt(serverUrl: string, token?: string): ApiClient
  /** What this account's password was hashed with here; nothing for one that is not saved. */
  knownKdf(email: string, serverUrl: string): Promise<KdfParams | undefined>

  /** Changes the saved account as it is by now. Fails once it has left the device. */
  update(change: Partial<AccountMeta>): Promise<AccountMeta>
  /** Signs this device in, with all that it holds. Both keys are copied. */
  establish(account: AccountMeta, keys: AccountKeys): Promise<AccountStatus>
  /** Puts the keys that the password gave to those of the session. They are copied. */
  holdKeys(keys: AccountKeys): void
  /**
   * No sync run is under way meanwhile: with the session that the step replaces, it would take the account for lost.
   * Afterwards sync goes on.
   */
  withoutSync<Result>(step: () => Promise<Result>): Promise<Result>
  /** For a step that signs in anew, or ends the account. Sync goes on only if it fails. */
  endSync<Result>(step: () => Promise<Result>): Promise<Result>
  engine(): SyncEngine | undefined
  /** This and the next fail while nobody is signed in. */
  requireEngine(): Promise<SyncEngine>
  /** What the engine trusts its teams by, to sign their changes with. */
  teams(): Promise<TrustState>
}
