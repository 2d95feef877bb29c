import type { Vault } from '#core-model/records/entities'
import { VelmarchError } from '#core-model/errors'
import { visibleVaults } from './vault-rules.ts'
import type { ServiceContext } from './context.ts'

/** Names the vault that counts as the personal one while there are several local ones and no account. */
export const PRIMARY_LOCAL_META = 'vaults.primaryLocal'

/** The vault of the person's own data: the account's, or that of a profile without an account. */
export async function getPersonalVault({ store }: Pick<ServiceContext, 'store'>): Promise<Vault> {
  const vaults = await store.listVaults()
  const personal = vaults.find(({ kind }) => kind === 'personal')
  if (personal) return personal
  const local = vaults.filter(({ kind }) => kind === 'local')
  const primaryId = local.length > 1 ? await store.meta.get(PRIMARY_LOCAL_META) : undefined
  const found = local.find(({ id }) => id === primaryId) ?? local[0]
  if (!found) throw new VelmarchError('VAULT_NOT_FOUND', 'No personal vault')
  return found
}

/** The primary local vault leads: sessions and windows have only this list, and take its first local vault as personal. */
export async function listVaults(context: Pick<ServiceContext, 'store'>): Promise<Vault[]> {
  const primaryId = await context.store.meta.get(PRIMARY_LOCAL_META)
  return (await visibleVaults(context)).toSorted((a, b) => Number(b.id === primaryId) - Number(a.id === primaryId))
}
