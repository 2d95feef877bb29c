import type { EntityType } from '#core-model/base'
import type { Entity } from '#core-model/records/entities'
import type { KeyRing } from '#crypto/envelope'
import type { UserKeys } from '#crypto/keys'
import type { Store } from '#store/store'

/** The keys of the signed-in account, and of all vaults that it can read. */
export class SessionKeys {
  userId: string | undefined
  userKeys: UserKeys | undefined
  /** Set only after the password was entered since the last start, like `authKey`. */
  kek: Uint8Array | undefined
  /** Proves the password to the server. */
  authKey: Uint8Array | undefined
  /** The password was changed on another device. Sync waits until the new one is entered. */
  needsPassword = false
  /** Whether a snapshot was taken since the last start, before the server's first change. */
  snapshotTaken = false
  /** Items that sync has recently deleted on this device. */
  recentDeletions: { type: EntityType; at: number }[] = []
  /** The content of the push that the server has not answered yet, by item id. Deletions have none. */
  unanswered: ReadonlyMap<string, Entity | undefined> = new Map()
  /** When history was last sent. */
  historySentAt = -Infinity
  /** Vaults that must not be synced, with the error code that says why. */
  readonly closedVaults = new Map<string, string>()
  /** The only key version that a team's vault may be written with, according to its signed statement; 0 for none. */
  readonly writeVersions = new Map<string, number>()
  /** Vaults whose items are stored, but neither shown nor used until the person accepts their team. */
  readonly pullOnly = new Set<string>()
  readonly #store: Pick<Store, 'getVaultKeys' | 'putVaultKey' | 'deleteVaultKey'>
  readonly #rings = new Map<string, Promise<Map<number, Uint8Array>>>()

  constructor(store: Pick<Store, 'getVaultKeys' | 'putVaultKey' | 'deleteVaultKey'>) {
    this.#store = store
  }

  ring(vaultId: string): Promise<KeyRing> {
    return this.#ring(vaultId)
  }

  /** The key for writing to a vault. If the signed version is missing, no other version replaces it. */
  async latest(vaultId: string): Promise<{ keyVersion: number; key: Uint8Array } | undefined> {
    const ring = await this.#ring(vaultId)
    const keyVersion = this.writeVersions.get(vaultId) ?? Math.max(...ring.keys())
    const key = ring.get(keyVersion)
    return key && { keyVersion, key }
  }

  /** To be called within a transaction, with its store. */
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

  /** Clears the cached keys. The store keeps its keys, and the vault's error stays. */
  forgetVault(vaultId: string): void {
    this.#rings.delete(vaultId)
    this.writeVersions.delete(vaultId)
    this.pullOnly.delete(vaultId)
  }

  /** Overwrites the secrets with zeros, also for anybody who still has a reference. */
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
      // After a failure, the next call loads the keys again.
      ring.catch(() => this.#rings.delete(vaultId))
    }
    return ring
  }
}
