/*
 * Gathers secret values from two places, the records themselves and the secret store, into one
 * flat list that may hold duplicates.
 */
import { ENTITY_TYPES } from '#core-model/base'
import { entitySecretValues, secretFieldsOf } from '#core-model/records/entity-secrets'
import { cloudCredentialSecretNames } from '../credentials/cloud-secrets.ts'
import type { EntityService } from '../context.ts'

/** All secrets in the vaults. They are removed from whatever is sent to an AI provider. */
export async function aiVaultSecrets(entities: EntityService): Promise<string[]> {
  const lists = await Promise.all(
    ENTITY_TYPES.filter((type) => secretFieldsOf(type).length > 0).map((type) => entities.listAll(type)),
  )
  const records = lists.flat()
  const cloudSecrets = await Promise.all(
    records
      .flatMap((record) => (record.type === 'group' && record.cloudSync ? cloudCredentialSecretNames(record.id) : []))
      .map((name) => entities.context.store.secrets.get(name)),
  )
  // A name with nothing stored, or with an empty value, turns into an empty array here and so
  // drops out of the result.
  return [...records.flatMap(entitySecretValues), ...cloudSecrets.flatMap((secret) => secret || [])]
}
