import type { EntityType } from '../base.ts'
import { SECRET_FIELDS, type Entity } from './entities.ts'

/** What a window gets in place of a saved secret, and sends back when the person typed no new one. */
export const SECRET_PLACEHOLDER = '••••••••'

/** The records whose secrets are searched for in what goes to an AI provider. */
export const AI_SECRET_ENTITY_TYPES = [
  'host',
  'group',
  'identity',
  'key',
  'personal_credential',
] as const satisfies readonly EntityType[]

/** The secrets that a record holds. */
export function entitySecretValues(entity: Entity): string[] {
  const secrets: string[] = []
  // Plain loops: a library has tens of thousands of records.
  for (const path of SECRET_FIELDS[entity.type] ?? []) {
    let value: unknown = entity
    for (const field of path.split('.')) value = Object(value)[field]
    if (typeof value === 'string' && value !== '') secrets.push(value)
  }
  return secrets
}
