import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import type { SessionLog } from '#core-model/terminal/session-log'
import { cloudCredentialSecretNames } from '#services/credentials/cloud-secrets'
import { stripRowMeta } from '#services/vaults/vault-rules'
import type { Store } from '#store/store'
import { mapInSlices } from '#store/time-slice'
import type { StoredRecord } from '#store/types'

/** Maps the id of each record to that of its copy. */
type Ids = ReadonlyMap<string, string>

/** Copies records into another vault under new ids, with the data that this device stores separately. */
export async function copyItems(store: Store, items: readonly StoredRecord[], vaultId: string): Promise<void> {
  const ids: Ids = new Map(items.map(({ id }) => [id, newId()]))
  const copyOf = (item: StoredRecord) => ({
    entity: { ...repointed(stripRowMeta(item), ids), vaultId, seq: undefined },
    options: { localOnly: item.localOnly },
  })
  const logs = items.filter((item) => item.type === 'session_log')
  await store.putItems(await mapInSlices(new Set(items).difference(new Set(logs)), copyOf))
  await copyCloudSecrets(store, items, ids)
  await copyOwnLogins(store, ids, vaultId)
  for (const log of logs) {
    const { entity, options } = copyOf(log)
    // A log is copied only if its content is complete: the rest belongs to the old vault, from which the server no
    // longer returns it.
    if (await copyContent(store, log, entity.id)) await store.putItem(entity, options)
  }
}

/** Replaces every id of a copied record with that of its copy. */
function repointed(entity: Entity, ids: Ids): Entity {
  return JSON.parse(JSON.stringify(entity), (_, value: unknown) =>
    typeof value === 'string' ? (ids.get(value) ?? value) : value,
  )
}

async function copyContent({ logChunks }: Store, { id, chunkCount }: SessionLog, copyId: string): Promise<boolean> {
  const held = await logChunks.list(id)
  if (held.length < chunkCount) return false
  for (const index of held) await logChunks.put(copyId, index, await logChunks.get(id, index))
  return true
}

async function copyCloudSecrets({ secrets }: Store, items: readonly StoredRecord[], ids: Ids): Promise<void> {
  for (const item of items) {
    const copyId = ids.get(item.id)
    if (item.type !== 'group' || !item.cloudSync || copyId === undefined) continue
    const names = cloudCredentialSecretNames(copyId)
    for (const [index, name] of cloudCredentialSecretNames(item.id).entries()) {
      const secret = await secrets.get(name)
      const copyName = names[index]
      if (secret !== null && copyName !== undefined) await secrets.set(copyName, secret)
    }
  }
}

/** The logins that the person saved for hosts of the team, for themselves only. */
async function copyOwnLogins(store: Store, ids: Ids, targetVaultId: string): Promise<void> {
  const copies = (await store.listItems({ type: 'personal_credential' })).flatMap((login) => {
    const targetHostId = ids.get(login.targetHostId)
    if (targetHostId === undefined) return []
    const entity = { ...stripRowMeta(login), id: newId(), targetHostId, targetVaultId, seq: undefined }
    return { entity, options: { localOnly: login.localOnly } }
  })
  await store.putItems(copies)
}
