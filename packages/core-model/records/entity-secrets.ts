import type { EntityType } from '../base.ts'
import type { Entity } from './entities.ts'

/** Replaces a saved secret in windows. They send it back if the person has not typed a new one. */
export const SECRET_PLACEHOLDER = '••••••••'

/** The record types whose secrets are removed from text for an AI provider. */
export const AI_SECRET_ENTITY_TYPES = [
  'host',
  'group',
  'identity',
  'key',
  'personal_credential',
] as const satisfies readonly EntityType[]

/** The fields that never leave the main process, by record type. */
const SECRET_FIELDS: Readonly<Partial<Record<EntityType, readonly string[]>>> = {
  key: ['privateKey', 'passphrase'],
  identity: ['password'],
  personal_credential: ['password'],
  host: ['config.password', 'config.proxy.password'],
  group: ['config.password', 'config.proxy.password'],
}

/** All secrets of a record. */
export function entitySecretValues(entity: Entity): string[] {
  const secrets: string[] = []
  // Plain loops for speed, because a library has tens of thousands of records.
  for (const path of SECRET_FIELDS[entity.type] ?? []) {
    let value: unknown = entity
    for (const field of path.split('.')) value = Object(value)[field]
    if (typeof value === 'string' && value !== '') secrets.push(value)
  }
  return secrets
}
