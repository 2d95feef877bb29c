import { canonicalJson } from '../canonical-json.ts'
import { newId } from '../ids.ts'
import type { Entity } from './entities.ts'
import { withNameSuffix } from './record-name.ts'
import { RECORD_TYPES, type TypeThat } from './record-types.ts'
import { contentOf, entityStamp, idFromText, writingOf } from './stamps.ts'

const CONFLICT_SUFFIX = ' (conflict)'

export function isCopiedInConflict(entity: Entity): entity is Extract<Entity, { type: TypeThat<'isCopied'> }> {
  return RECORD_TYPES[entity.type].isCopied
}

/**
 * Each device that finds the same conflict makes the same copy, so that there is only one. `original` has the ids that
 * all of them know.
 */
export function makeConflictCopy(entity: Entity, original = entity): Entity {
  // An entry of the history, which only this device has.
  if (!isCopiedInConflict(entity)) return { ...entity, id: newId(), seq: undefined }
  const copy = { ...entity, id: idFromText(entityStamp(original)), createdAt: entity.updatedAt, seq: undefined }
  // The copy must not be deleted with the instance.
  if ('cloudRef' in copy) delete copy.cloudRef
  return withNameSuffix(copy, CONFLICT_SUFFIX)
}

/** Whether a person has written the same in both versions, so that no copy is needed. */
export function isSameWriting(one: Entity, other: Entity): boolean {
  return canonicalJson(writingOf(one)) === canonicalJson(writingOf(other))
}

/** Whether two versions have the same content, whoever pushed them and how often. */
export function isSameContent(one: Entity, other: Entity): boolean {
  return canonicalJson(contentOf(one)) === canonicalJson(contentOf(other))
}
