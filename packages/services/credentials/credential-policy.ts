import type { Entity, Vault } from '#core-model/records/entities'
import { typesThat } from '#core-model/records/record-types'
import { createLogger } from '#core-model/logger'
import { isPersonalKind, visibleVaults } from '../vaults/vault-rules.ts'
import type { EntityService, ServiceContext } from '../context.ts'
import { hasSecrets } from './credential-secrets.ts'

const logger = createLogger('core-services:entities')

/** The choice that all stored records follow. */
const APPLIED = 'cred.policyApplied'

export const CREDENTIAL_TYPES = typesThat('isCredential')

/** Whether the credentials of this vault stay on the device although the vault is synced. */
export function credentialPolicyActive({ settings }: Pick<ServiceContext, 'settings'>, vault: Vault): boolean {
  return !settings()['sync.syncCredentials'] && isPersonalKind(vault)
}

/** Whether the record can never leave the device, whatever the settings say. */
export function isBoundToDevice(entity: Readonly<Entity>): boolean {
  return entity.type === 'ca_issued' || (entity.type === 'key' && entity.keyType === 'hardware')
}

/** Finishes a change of that choice if it was interrupted. */
export async function finishCredentialPolicy(entities: EntityService): Promise<void> {
  const { context } = entities
  if ((await context.store.meta.get(APPLIED)) !== context.settings()['sync.syncCredentials'])
    await applyCredentialPolicy(entities)
}

/**
 * Applies the person's choice of where to keep credentials to all stored records. A record that cannot be changed is
 * logged, and does not block the others.
 */
export function applyCredentialPolicy(entities: EntityService): Promise<void> {
  return entities.transaction(async (inner) => {
    const { store } = inner.context
    await store.meta.set(APPLIED, inner.context.settings()['sync.syncCredentials'])
    for (const vault of (await visibleVaults(inner.context)).filter(isPersonalKind)) {
      const isActive = credentialPolicyActive(inner.context, vault)
      const withdrawn = []
      const types = [...CREDENTIAL_TYPES, 'group', 'host'] as const
      for (const stored of await store.listItems({ type: types, vaultId: vault.id })) {
        const record = await inner.require(stored.id)
        // If the record's passwords are stored separately, `require` returns a merged copy and not the stored object.
        const hasToMove =
          'config' in stored
            ? isActive
              ? hasSecrets(stored.config)
              : record !== stored
            : stored.localOnly !== isActive
        if (!hasToMove || isBoundToDevice(stored)) continue
        try {
          // Nothing changes by staying here, so later edits by other devices are still newer.
          await inner.save(record, { verbatim: true })
          if (CREDENTIAL_TYPES.has(stored.type)) withdrawn.push(stored.id)
        } catch (error) {
          logger.error('The credentials of a record stay where they were', { id: record.id, error })
        }
      }
      if (isActive) await store.outbox.withdraw(withdrawn)
      // What was deleted here meanwhile returns from the devices that still have it.
      else
        for (const type of CREDENTIAL_TYPES)
          await store.outbox.withdraw(
            (await store.listTombstones(type)).flatMap(({ id, vaultId }) => (vaultId === vault.id ? [id] : [])),
          )
    }
  })
}
