import type { EntityType } from '#core-model/base'
import type { KeyRing } from '#crypto/envelope'
import type { UserKeys } from '#crypto/keys'
import type { Store } from '#store/store'

/** The keys of the account that is signed in, and of all vaults that it can read. */
export class SessionKeys {
  userId: string | undefined
  userKeys: UserKeys | undefined
  /** Only after the password was entered in this run, together with `authKey`. */
  kek: Uint8Array | undefined
  /** Proves the password to the server. */
  authKey: Uint8Array | undefined
  /** The password was changed on another device, and syncing waits for the new one. */
  needsPassword = false
  /** This run has secured what was here before the server's first change. */
  snapshotTaken = false
  /** What sync has removed here of late. */
  recentDeletions: { type: EntityType; at: number }[] = []
  /** Vaults that must stay closed, each with the code that says why. */
  readonly closedVaults = new Map<string, string>()
  /** The one key version that may be written under, where a team has signed it; 0 for none. */
  readonly writeVersions = new Map<string, number>()
  /** Vaults whose items are stored, but neither shown nor used before the person accepts their team. */
  readonly pullOnly = new Set<string>()
  readonly #store: Pick<Store, 'getVaultKeys' | 'putVaultKey' | 'deleteVaultKey'>
  readonly #rings = new Map<string, Promise<Map<number, Uint8Array>>>()

  constructor(store: Pick<Store, 'getVaultKeys' | 'putVaultKey' | 'deleteVaultKey'>) {
    this.#store = store
  }

  ring(vaultId: string): Promise<KeyRing> {
    return this.#ring(vaultId)
  }

  /** The key to write a vault under. No other version ever stands in for the one that was signed. */
  async latest(vaultId: string): Promise<{ keyVersion: number; key: Uint8Array } | undefined> {
    const ring = await this.#ring(vaultId)
    const keyVersion = this.writeVersions.get(vaultId) ?? Math.max(...ring.keys())
    const key = ring.get(keyVersion)
    return key && { keyVersion, key }
  }

  /** Within a transaction, with its store. */
  async putVaultKey(
    vaultId: string,
    keyVersion: number,
    key: Uint8Array,
    store: Pick<Store, 'putVaultKey'> = this.#store,
  ): Promise<void> {
    await store.putVaultKey(vaultId, keyVersion, key)
    const ring = await this.#ring(vaultId)
    ring.set(keyVersion, key)
  }

  async dropVaultKey(vaultId: string, keyVersion: number): Promise<void> {
    await this.#store.deleteVaultKey(vaultId, keyVersion)
    const ring = await this.#rings.get(vaultId)
    ring?.delete(keyVersion)
  }

  /** The store's keys stay, and so does what closed the vault. */
  forgetVault(vaultId: string): void {
    this.#rings.delete(vaultId)
    this.writeVersions.delete(vaultId)
    this.pullOnly.delete(vaultId)
  }

  /** The account leaves this device: whoever still holds one of its secrets holds zeros. */
  clear(): void {
    for (const secret of [this.kek, this.authKey, this.userKeys?.boxSk, this.userKeys?.signSk]) secret?.fill(0)
    this.userId = this.userKeys = this.kek = this.authKey = undefined
    this.needsPassword = false
    for (const marks of [this.closedVaults, this.writeVersions, this.pullOnly, this.#rings]) marks.clear()
  }

  #ring(vaultId: string): Promise<Map<number, Uint8Array>> {
    let ring = this.#rings.get(vaultId)
    if (!ring) {
      ring = this.#store.getVaultKeys(vaultId)
      this.#rings.set(vaultId, ring)
      // The next call reads again.
      ring.catch(() => this.#rings.delete(vaultId))
    }
    return ring
  }
}
