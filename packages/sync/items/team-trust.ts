import type { TeamTrustView } from '#core-model/account/team-views'
import type { SyncReport } from '#core-model/account/sync-records'
import type { DevicePolicies, DevicePolicyItem } from '#core-model/policy/policy-catalogue'
import type { TeamView } from '#contract/api/teams'
import type { VaultKeyWire, VaultWire } from '#contract/api/vaults'
import type { KeyRing } from '#crypto/envelope'
import type { CryptoProvider } from '#crypto/provider'
import type { TeamStatement } from '#crypto/statements/codec'
import type { Store } from '#store/store'
import type { ApiClient } from '../client/api-client.ts'
import type { SessionKeys } from '../client/session-keys.ts'

/** Whether a team's vault may be used on this device, and why not. */
export type VaultGate =
  /**
   * The vault waits for the person. If there is a statement, its items are already stored, but neither shown nor used.
   */
  | { kind: 'pending'; statement?: TeamStatement }
  | { kind: 'closed'; code: string }
  /** A team whose server keeps no signed statements: keys are accepted from the owner whom the person confirmed. */
  | { kind: 'open'; mode: 'legacy'; ownerId: string }
  | { kind: 'open'; mode: 'signed'; statement: TeamStatement }

/** Codes that are set or cleared each time that the list of vaults is read. */
export const TRUST_CLOSE_CODES: ReadonlySet<string> = new Set([
  'TEAM_NOT_ACCEPTED',
  'TEAM_VAULT_NOT_SIGNED',
  'TEAM_KEY_UNVERIFIED',
  'MEMBER_KEY_CHANGED',
  'TEAM_OWNER_CHANGED',
  'TEAM_VAULT_WITHHELD',
  'TEAM_STATEMENTS_WITHHELD',
  'TEAM_VAULT_DELETED',
  'TEAM_DEVICE_GATED',
])

/** The owner that the person was shown when they accepted a team. */
export interface ShownOwner {
  ownerId: string
  fingerprint: string | null
}

export interface TeamTrustPorts {
  store: Store
  crypto: CryptoProvider
  session: SessionKeys
  api: ApiClient
  clock(): number
  serverUrl?: string | undefined
  deviceId?: (() => Promise<string>) | undefined
  appVersion?: string | undefined
  deviceGate(): { appLock: boolean }
  /** Whether the connection for notifications of the server is open. */
  live(): boolean
}

/**
 * What sync needs to know about the account's teams: their signed statements decide which vaults and keys it may use.
 */
export interface TeamTrust {
  /** Loads the stored state, so that access also ends on time before the server was asked. */
  load(): Promise<void>
  /**
   * Reads every team and decides whether each of its vaults may be used. Problems with single teams are added to the
   * report.
   */
  refresh(vaults: readonly VaultWire[], report: SyncReport): Promise<void>
  gate(vaultId: string): VaultGate | undefined
  /** Finds the vault's name, to ask the person whether to accept it. */
  notePending(vault: VaultWire): Promise<void>
  /** Checks the stored keys against the signed statement. Returns the error code to close the vault with, or null. */
  justifyRing(vault: VaultWire, ring: KeyRing): Promise<string | null>
  markJustified(vaultId: string, keyVersion: number): void
  openEnvelope(vault: VaultWire, envelope: VaultKeyWire): Promise<Uint8Array>
  noteKeyMissing(teamId: string, vaultId: string, keyVersion: number): void
  /** Whether this device keeps a copy of a vault that another signer has deleted. */
  keepsDeletedCopy(teamId: string, vaultId: string, name: string): Promise<boolean>
  /** Whether the signed statement still gives this account the vault, although the server no longer lists it. */
  keepsWithheldVault(teamId: string, vaultId: string): Promise<boolean>
  /**
   * The error code of a requirement that this account does not meet, so that the server withholds the team's vaults.
   */
  unmetRequirement(teamId: string): string | undefined
  appliedPolicy(teamId: string): readonly Pick<DevicePolicyItem, 'key' | 'value'>[]
  /** Whether this account may add hosts to the team's vaults. */
  mayAddHosts(teamId: string): boolean
  /** Whether this device can determine the team's policy. */
  knowsPolicy(teamId: string): boolean
  /** The policies that apply on this device, for all teams that have one. */
  policies(): Promise<DevicePolicies['teams']>
  /** The number of teams that need a decision by the person. */
  attention(): number
  /** When the next access of this account expires. */
  nextEnd(): number | null
  /** Closes vaults whose access has expired, and returns their ids. */
  closeEnded(): string[]
  nextCheckpointRun(): number | null
  /** Reports to each team how this device applies its policy, if a report is due. */
  sendAttestations(trigger: 'sync' | 'foreground'): Promise<void>

  teamsChanged(): void
  teamsMark(): number
  /** The server's list of teams. With a mark, the list is at least as new as that. */
  teamList(mark?: number): Promise<readonly TeamView[]>
  views(mark: number): Promise<TeamTrustView[]>
  acceptTeam(teamId: string, shown?: ShownOwner): Promise<void>
  acceptVault(vaultId: string): Promise<void>
  acceptOwnerKeyChange(teamId: string, fingerprint: string): Promise<void>
  keepOwnerKey(teamId: string): Promise<void>
  compareOwnerKeyAgain(teamId: string, fingerprint: string): Promise<void>
  /** Called when the person has compared the safety number of these keys. */
  verifyMember(userId: string, fingerprint: string): Promise<void>
  /** Rejects if the server still lists the team. */
  forget(teamId: string): Promise<void>
  drop(teamId: string): Promise<void>
}
