import type { Vault } from '#core-model/records/entities'
import { takeBackMoves } from '#services/copy/unsent-moves'
import { PRIMARY_LOCAL_META } from '#services/vaults/personal-vault'
import type { Store } from '#store/store'
import type { ValueName } from '#store/stored-names'
import { leavePushInFlight } from './batch.ts'
import { CLOSED_VAULTS } from './closed-vaults.ts'
import { deleteLocalCredentials } from './credentials.ts'
import { ACCOUNT_META, noteKeptVault } from './kept-vaults.ts'
import { dropLogChunks } from './log-chunks.ts'
import { clearAllQuarantine } from './quarantine.ts'
import { keepRejectedEdits } from './rejected-edits.ts'

const CLEARED: readonly ValueName[] = [
  ACCOUNT_META,
  'sync.deviceId',
  'sync.heldDeletions',
  'sync.plannedDeletions',
  CLOSED_VAULTS,
]

interface Unexpected {
  onSharedVaultRemoved: (vaultId: string) => unknown
  mayCopyOut: (teamId: string) => boolean
}

/**
 * Removes the account from this device. The person's own vaults stay as local ones, with their waiting changes; the
 * vaults of teams are removed. Whoever signs out has read what is lost with them; if the account ends in another way, it
 * is kept where the team allows that.
 */
export async function detachAccount(store: Store, unexpected?: Unexpected): Promise<void> {
  // Comes first: if the process ended after the transaction, these vaults would be unknown.
  for (const { id, kind } of await store.listVaults()) if (kind === 'team') await unexpected?.onSharedVaultRemoved(id)
  await store.transaction(async (inner) => {
    const vaults = await inner.listVaults()
    // Comes first: what was moved from there to a team and not sent returns to a vault that no server has from now on.
    for (const vault of vaults) if (vault.kind === 'personal') await keepAsLocal(inner, vault)
    for (const vault of vaults) {
      const { id, teamId } = vault
      if (teamId !== null && unexpected) await keepRejectedEdits(inner, vault, unexpected.mayCopyOut(teamId))
      if (teamId !== null) await removeVault(inner, id)
      await inner.meta.set(`sync.unseen.${id}`, null)
    }
    await leavePushInFlight(inner)
    await inner.clearCursors()
    await clearAllQuarantine(inner)
    for (const key of CLEARED) await inner.meta.set(key, null)
  })
}

/**
 * Removes a vault with everything that this device stores about it. Its deletion is not synced, because the vault still
 * exists elsewhere.
 */
export async function removeVault(store: Store, vaultId: string): Promise<void> {
  const items = await store.listItems({ vaultId })
  await takeBackMoves(store, new Set(items.flatMap(({ id, revision }) => (revision === 0 ? id : []))))
  await store.deleteItems(items.map(({ id, revision }) => ({ id, options: { fromSync: { revision } } })))
  for (const { id } of items) {
    await deleteLocalCredentials(store, id)
    await dropLogChunks(store, id)
  }
  await store.outbox.ackVault(vaultId)
  await store.deleteVault(vaultId)
}

async function keepAsLocal(store: Store, vault: Vault): Promise<void> {
  await store.upsertVault({ ...vault, kind: 'local', teamId: null, permission: 'owner', rotationRequired: false })
  await store.meta.set(PRIMARY_LOCAL_META, vault.id)
  await noteKeptVault(store, vault)
}
