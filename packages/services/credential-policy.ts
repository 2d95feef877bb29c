import type { EntityType } from '#core-model/base'
import type { Entity, Vault } from '#core-model/records/entities'
import { createLogger } from '#core-model/logger'
import { isPersonalKind, visibleVaults } from './vault-rules.ts'
import type { EntityService, ServiceContext } from './context.ts'
import { hasSecrets } from './credential-secrets.ts'

const logger = createLogger('core-services:entities')

export const CREDENTIAL_TYPES: ReadonlySet<EntityType> = new Set([
  'identity',
  'key',
  'certificate',
  'personal_credential',
])

/** Whether the person keeps the credentials of this vault on the device while the rest of it synchronises. */
export function credentialPolicyActive({ settings }: Pick<ServiceContext, 'settings'>, vault: Vault): boolean {
  return !settings()['sync.syncCredentials'] && isPersonalKind(vault)
}

/** Such a record never leaves the device, whatever the person chose. */
export function isBoundToDevice(entity: Readonly<Entity>): boolean {
  return entity.type === 'ca_issued' || (entity.type === 'key' && entity.keyType === 'hardware')
}

/**
 * Moves what is stored already to where the person now wants credentials kept. A record that cannot follow is
 * logged, and holds back no other.
 */
export function applyCredentialPolicy(entities: EntityService): Promise<void> {
  return entities.transaction(async (inner) => {
    for (const vault of (await visibleVaults(inner.context)).filter(isPersonalKind)) {
      const isActive = credentialPolicyActive(inner.context, vault)
      const types = [...CREDENTIAL_TYPES, 'group', 'host'] as const
      for (const stored of await inner.context.store.listItems({ type: types, vaultId: vault.id })) {
        const record = await inner.require(stored.id)
        // With passwords from elsewhere, the record is another than the stored one.
        const hasToMove =
          'config' in stored
            ? isActive
              ? hasSecrets(stored.config)
              : record !== stored
            : stored.localOnly !== isActive
        if (!hasToMove || isBoundToDevice(stored)) continue
        try {
          await inner.save(record)
        } catch (error) {
          logger.error('The credentials of a record stay where they were', { id: record.id, error })
        }
      }
    }
  })
}
