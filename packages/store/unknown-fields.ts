import { ENTITY_SCHEMAS, RowMeta, type Entity } from '#core-model/records/entities'
import { ConfigOverrides, RETIRED_CONFIG_KEYS } from '#core-model/hosts/host-config'
import { createLogger } from '#core-model/logger'
import { SYNCED_SETTING_KEYS } from '#core-model/settings/synced-settings'
import { isRecord } from '#crypto/envelope'

/** The maximum length of unknown fields in a row: a malicious record must not fill the database. */
const MAX_CARRIED_UNKNOWN_BYTES = 64 * 1024

const logger = createLogger('core-store')

/** Marks a stored record that was validated. No record has a field of this name. */
export const CHECKED_KEY = '$checked'

const POISONED_KEYS = ['__proto__', 'constructor', 'prototype']
const ROW_META_KEYS = RowMeta.keyof().options
const KNOWN_KEYS = new Map(
  Object.entries(ENTITY_SCHEMAS).map(([type, { shape }]) => [
    type,
    new Set([...Object.keys(shape), ...ROW_META_KEYS, ...POISONED_KEYS, CHECKED_KEY]),
  ]),
)

const CONFIG = {
  member: 'config',
  known: new Set([...ConfigOverrides.keyof().options, ...RETIRED_CONFIG_KEYS, ...POISONED_KEYS]),
}
/** The nested object in which newer versions may also add fields. */
const NESTED: { readonly [Type in Entity['type']]?: typeof CONFIG } = {
  host: CONFIG,
  group: CONFIG,
  synced_settings: { member: 'values', known: new Set([...SYNCED_SETTING_KEYS, ...POISONED_KEYS]) },
}

/**
 * Adds the fields that only a newer version knows, from the stored record and from the caller's, so that they survive a
 * save.
 */
export function withUnknownFieldsOf(entity: Entity, sources: readonly unknown[]): Entity {
  const fields = unknownFields(sources, KNOWN_KEYS.get(entity.type))
  const nested = NESTED[entity.type]
  const within = (source: unknown) => (nested && isRecord(source) ? source[nested.member] : undefined)
  const nestedFields = unknownFields(sources.map(within), nested?.known)
  if (fields.size + nestedFields.size === 0) return entity

  let budget = MAX_CARRIED_UNKNOWN_BYTES
  const carried = (from: Map<string, unknown>) =>
    Object.fromEntries(
      [...from].filter(([field, value]) => {
        const size = field.length + (JSON.stringify(value)?.length ?? 0)
        if (size <= budget) {
          budget -= size
          return true
        }
        const { type, id } = entity
        logger.warn('Dropped an unknown field: too much unknown data to carry on one row', { type, id, field })
        return false
      }),
    )
  const whole = { ...entity, ...carried(fields) }
  return nested ? { ...whole, [nested.member]: Object.assign({}, within(entity), carried(nestedFields)) } : whole
}

export function hasRetiredConfig(stored: unknown): boolean {
  const config = isRecord(stored) ? stored.config : undefined
  return isRecord(config) && RETIRED_CONFIG_KEYS.some((key) => key in config)
}

function unknownFields(sources: readonly unknown[], known: ReadonlySet<string> = new Set()): Map<string, unknown> {
  const entries = sources.filter(isRecord).flatMap((source) => Object.entries(source))
  return new Map(entries.filter(([field]) => !known.has(field)))
}
