import { internalError } from '#core-model/errors'
import { cutText } from '#core-model/text/cut-text'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import { KEPT_VAULTS, type KeptAccount, KeptVaults } from '../items/kept-vaults.ts'
import { queueOn } from '../items/item-write.ts'
import { noteJoined } from '../items/joined-records.ts'
import { asOldest } from '../items/joined-settings.ts'
import { Marks } from '../items/marks.ts'
import { type AccountMeta, readAccount } from './record.ts'

const VAULT_NAME_MAX = 64

/**
 * Moves what the profile held before the sign-in into the account's personal vault, from where it is uploaded. A vault
 * that was kept from another person's account stays separate, named after that account.
 */
export async function joinLocalVaults(store: Store): Promise<void> {
  const kept = KeptVaults.safeParse(await store.meta.get(KEPT_VAULTS)).data ?? {}
  const account = await readAccount(store)
  const vaults = await store.listVaults()
  const personal = vaults.find(({ kind }) => kind === 'personal')
  if (!personal) throw internalError('NOT_FOUND', 'The personal vault is not here yet')
  for (const vault of vaults) {
    if (vault.kind !== 'local') continue
    const owner = kept[vault.id]
    if (!owner || isMadeAnew(account, owner)) await moveVault(store, vault.id, personal.id)
    else if (!vault.name.endsWith(` (${owner.email})`))
      await store.upsertVault({ ...vault, name: cutText(`${vault.name} (${owner.email})`, VAULT_NAME_MAX) })
  }
}

/**
 * Whether it is the same person's next account, because the server has lost the first one or was replaced by another, or
 * because they had deleted it. An account that was only reset keeps its id, and does not get back what was deleted with
 * that.
 */
const isMadeAnew = (account: AccountMeta | undefined, { userId, email }: KeptAccount): boolean =>
  account !== undefined && account.userId !== userId && account.email.toLowerCase() === email.toLowerCase()

/** In one transaction, so that an item is never between two vaults. */
function moveVault(store: Store, from: string, vaultId: string): Promise<void> {
  return store.transaction(async (inner) => {
    await inner.outbox.ackVault(from)
    const marks = new Marks(inner)
    const deleted = await inner.listSynced(from, { deleted: true })
    await marks.forgetNumbers(deleted.map(({ id }) => id))
    const stored = await inner.listItems({ vaultId: from })
    const ids = stored.map(({ id }) => id)
    // Numbers from a shared folder have no meaning for the account.
    const forgotten = await marks.forgetNumbers(ids)
    await marks.moveVault(from, vaultId)
    await marks.save()
    const isNumbered = ({ revision, seq }: StoredRecord) => revision > 0 || seq !== undefined
    const move = (item: StoredRecord) =>
      asOldest({ ...item, vaultId, ...(forgotten.has(item.id) && { seq: undefined }) })
    const renumbered = stored.filter(isNumbered).map(move)
    await inner.putItems(
      renumbered.map((entity) => ({ entity, options: { isMoved: true, fromSync: { revision: 0 } } })),
    )
    await queueOn(inner, renumbered)
    const fresh = stored.filter((item) => !isNumbered(item)).map(move)
    await inner.putItems(fresh.map((entity) => ({ entity, options: { isMoved: true } })))
    await noteJoined(inner, stored)
    await inner.deleteVault(from)
    inner.noteMoves(new Map([[from, vaultId]]))
  })
}
