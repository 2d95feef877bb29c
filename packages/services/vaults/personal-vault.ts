import { errorWithText } from '#core-model/error-text'
import type { Vault } from '#core-model/records/entities'
import { visibleVaults } from './vault-rules.ts'
import type { ServiceContext } from '../context.ts'
import type { StoredRecord } from '#store/types'

/** The stored id of the local vault that is the personal one if there are several and no account. */
export const PRIMARY_LOCAL_META = 'vaults.primaryLocal'

/** The vault for the person's own data: the account's personal vault, or a local one without an account. */
export async function getPersonalVault({ store }: Pick<ServiceContext, 'store'>): Promise<Vault> {
  const vaults = await store.listVaults()
  const personal = vaults.find(({ kind }) => kind === 'personal')
  if (personal) return personal
  const local = vaults.filter(({ kind }) => kind === 'local')
  const primaryId = local.length > 1 ? await store.meta.get(PRIMARY_LOCAL_META) : undefined
  const found = local.find(({ id }) => id === primaryId) ?? local[0]
  if (!found) throw errorWithText('VAULT_NOT_FOUND_gone')
  return found
}

/**
 * Lists the primary local vault first, because sessions and windows treat the first local vault as the personal one.
 */
export async function listVaults(context: Pick<ServiceContext, 'store'>): Promise<Vault[]> {
  const primaryId = await context.store.meta.peek(PRIMARY_LOCAL_META)
  return (await visibleVaults(context)).toSorted((a, b) => Number(b.id === primaryId) - Number(a.id === primaryId))
}

/** Tells the person's own records, also those in shared vaults, from those of teammates. `me` is the signed-in user. */
export async function ownedBy(
  context: Pick<ServiceContext, 'store'>,
  me: string | null,
): Promise<(record: Pick<StoredRecord, 'vaultId' | 'updatedBy'>) => boolean> {
  const home = await getPersonalVault(context)
  return ({ vaultId, updatedBy }) => vaultId === home.id || updatedBy === undefined || updatedBy === me
}
