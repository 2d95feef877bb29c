import type { KnownCredential } from '#core-model/account/team-views'
import { entitySecretValues } from '#core-model/records/entity-secrets'
import { recordName } from '#core-model/records/record-name'
import type { AccountPort } from './account.ts'
import type { EntityService } from '../context.ts'

interface Ports {
  entities: EntityService
  account: Pick<AccountPort, 'vaults.members.list' | 'teamTrust'>
}

const HOLDERS = ['host', 'group', 'identity', 'key'] as const

/** The shared passwords and keys that a member can read. They know them also after they have left. */
export async function knownCredentials(
  { entities, account }: Ports,
  teamId: string,
  userId: string,
): Promise<KnownCredential[]> {
  const { store } = entities.context
  // Whoever left by themselves is no longer on the server's list, but still on the signed one.
  const signed = (await account.teamTrust()).find((team) => team.teamId === teamId)?.vaults ?? []
  const vaults = (await store.listVaults()).filter((vault) => vault.teamId === teamId && !vault.held)
  const known = vaults.map(async ({ id: vaultId, name: vault }) => {
    const listed = await account['vaults.members.list']({ id: vaultId })
    const access = signed.find((one) => one.vaultId === vaultId)?.access ?? []
    if (![...listed, ...access].some((member) => member.userId === userId)) return []
    const records = (await Promise.all(HOLDERS.map((type) => store.listItems({ type, vaultId })))).flat()
    return records
      .filter((record) => !record.localOnly && entitySecretValues(record).length > 0)
      .map((record) => ({ vault, name: recordName(record), isKey: record.type === 'key' }))
  })
  return (await Promise.all(known)).flat()
}
