import type { TeamStatement } from '#crypto/statements/codec'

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

export interface NamedVault {
  vaultId: string
  name: string | null
}

interface PendingVault extends NamedVault {
  teamId: string
}

interface MissingKey {
  teamId: string
  vaultId: string
  k: number
}

/** The results of a refresh. */
export interface Findings {
  /** By vault. */
  gates: Map<string, VaultGate>
  /** Teams whose statements the server withheld. */
  withheld: ReadonlySet<string>
  /** By team: vaults that the server gives this account, but the signed statement does not. */
  awaitingAccess: ReadonlyMap<string, string[]>
  /** By team that this account owns: vaults that it created itself and that are not in the signed statement. */
  unsigned: ReadonlyMap<string, NamedVault[]>
}

/** Which vaults of the teams this device may use. Holds until the next refresh, also while the server is away. */
export class TeamVaults {
  #findings = noFindings()
  readonly #pending = new Map<string, PendingVault>()
  readonly #missingKeys = new Map<string, MissingKey>()
  /** Keys that were checked against the signed statement in this run, as "vault:version". */
  readonly #checkedKeys = new Set<string>()

  /** Vaults for which the server's keys for this account were opened in this run. */
  readonly sealsChecked = new Set<string>()

  /** Vaults whose creation still runs or has failed, perhaps only in its answer, by what the person has asked for. */
  readonly unfinished = new Map<string, { id: string; key: Uint8Array }>()

  get findings(): Omit<Readonly<Findings>, 'gates'> & { readonly gates: ReadonlyMap<string, VaultGate> } {
    return this.#findings
  }

  gate(vaultId: string): VaultGate | undefined {
    return this.#findings.gates.get(vaultId)
  }

  /** Replaces the results of the last refresh. */
  take(findings: Findings): void {
    this.#findings = findings
  }

  /** Changes one gate between two refreshes. */
  setGate(vaultId: string, gate: VaultGate): void {
    this.#findings.gates.set(vaultId, gate)
  }

  /** The vaults that the person has not accepted yet. */
  get pending(): readonly PendingVault[] {
    return [...this.#pending.values()]
  }

  notePending(vault: PendingVault): void {
    this.#pending.set(vault.vaultId, vault)
  }

  forgetAnswered(): void {
    for (const vaultId of this.#pending.keys())
      if (this.gate(vaultId)?.kind !== 'pending') this.#pending.delete(vaultId)
  }

  /** The signed key versions that this device does not have, so that it cannot write to their vaults. */
  get missingKeys(): readonly MissingKey[] {
    return [...this.#missingKeys.values()]
  }

  noteKeyMissing(missing: MissingKey): void {
    this.#missingKeys.set(missing.vaultId, missing)
  }

  forgetKeyMissing(vaultId: string): void {
    this.#missingKeys.delete(vaultId)
  }

  isKeyChecked(vaultId: string, keyVersion: number): boolean {
    return this.#checkedKeys.has(`${vaultId}:${keyVersion}`)
  }

  noteKeyChecked(vaultId: string, keyVersion: number): void {
    this.#checkedKeys.add(`${vaultId}:${keyVersion}`)
  }

  /** A key that was taken from a checked envelope needs no further check. */
  noteKeyOpened(vaultId: string, keyVersion: number): void {
    this.noteKeyChecked(vaultId, keyVersion)
    if (this.#missingKeys.get(vaultId)?.k === keyVersion) this.#missingKeys.delete(vaultId)
  }

  clear(): void {
    this.#findings = noFindings()
    for (const each of [this.#pending, this.#missingKeys, this.unfinished]) each.clear()
    for (const each of [this.#checkedKeys, this.sealsChecked]) each.clear()
  }
}

export function noFindings(): Findings {
  return { gates: new Map(), withheld: new Set(), awaitingAccess: new Map(), unsigned: new Map() }
}
