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

/** Whether a team's vault may be used on this device. */
export type VaultGate =
  /** With a statement its items are already stored, though neither shown nor used. */
  | { kind: 'pending'; statement?: TeamStatement }
  | { kind: 'closed'; code: string }
  /** Of a team whose server keeps no signed list: its keys are taken from the owner whom the person accepted. */
  | { kind: 'open'; mode: 'legacy'; ownerId: string }
  | { kind: 'open'; mode: 'signed'; statement: TeamStatement }

/** The codes that every reading of the vault list decides afresh. */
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

/** The owner whom the person saw when they accepted a team. */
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
  /** Whether the server can tell of changes unasked. */
  live(): boolean
}

/** What sync asks of the account's teams: their signed lists decide which vaults and keys it may use. */
export interface TeamTrust {
  /** From what this device holds, so that an access ends on time before the server has been asked. */
  load(): Promise<void>
  /** Reads every team and decides the gate of each of its vaults. Problems of single teams go into the report. */
  refresh(vaults: readonly VaultWire[], report: SyncReport): Promise<void>
  gate(vaultId: string): VaultGate | undefined
  /** For the question whether to accept it. */
  notePending(vault: VaultWire): Promise<void>
  /** Gives the code to close the vault with when a key that is held has nothing signed behind it. */
  justifyRing(vault: VaultWire, ring: KeyRing): Promise<string | null>
  markJustified(vaultId: string, keyVersion: number): void
  openEnvelope(vault: VaultWire, envelope: VaultKeyWire): Promise<Uint8Array>
  noteKeyMissing(teamId: string, vaultId: string, keyVersion: number): void
  /** Whether this device keeps a vault that another signer has deleted. */
  keepsDeletedCopy(teamId: string, vaultId: string, name: string): Promise<boolean>
  /** Whether this account has the vault by its team's own list, though the server no longer names it. */
  keepsWithheldVault(teamId: string, vaultId: string): Promise<boolean>
  /** The code of what the team asks of this account before the server gives it the team's vaults. */
  unmetRequirement(teamId: string): string | undefined
  appliedPolicy(teamId: string): readonly Pick<DevicePolicyItem, 'key' | 'value'>[]
  /** Whether this account may put new hosts into the team's vaults. */
  mayAddHosts(teamId: string): boolean
  /** Whether this device can tell what the team's policy is. */
  knowsPolicy(teamId: string): boolean
  /** Those of all teams that have one, as they apply here. */
  policies(): Promise<DevicePolicies['teams']>
  /** How many teams need the person. */
  attention(): number
  /** The soonest end, still ahead, of an access that this account has. */
  nextEnd(): number | null
  /** Gives the vaults whose access has ended. */
  closeEnded(): string[]
  nextCheckpointRun(): number | null
  /** Reports to the teams how this device applies what they signed, where that is due. */
  sendAttestations(trigger: 'sync' | 'foreground'): Promise<void>

  teamsChanged(): void
  teamsMark(): number
  /** As the server lists them. With a mark, as read after it. */
  teamList(mark?: number): Promise<readonly TeamView[]>
  views(mark: number): Promise<TeamTrustView[]>
  acceptTeam(teamId: string, shown?: ShownOwner): Promise<void>
  acceptVault(vaultId: string): Promise<void>
  acceptOwnerKeyChange(teamId: string, fingerprint: string): Promise<void>
  keepOwnerKey(teamId: string): Promise<void>
  compareOwnerKeyAgain(teamId: string, fingerprint: string): Promise<void>
  /** The person has compared the safety number of these keys. */
  verifyMember(userId: string, fingerprint: string): Promise<void>
  /** Refused while the server still lists the team. */
  forget(teamId: string): Promise<void>
  drop(teamId: string): Promise<void>
}
