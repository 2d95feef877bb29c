import { canonicalJson } from '../canonical-json.ts'
import { newId } from '../ids.ts'
import type { Entity } from './entities.ts'
import { withNameSuffix } from './record-name.ts'
import { contentOf, entityStamp, idFromText, writingOf } from './stamps.ts'

const CONFLICT_SUFFIX = ' (conflict)'

/** Types that people write by hand. The version that loses a conflict is kept as a copy. */
const COPIED_TYPES = ['host', 'snippet', 'identity', 'port_forward_rule', 'workspace_template', 'group'] as const
type Copied = Extract<Entity, { type: (typeof COPIED_TYPES)[number] }>

export function isCopiedInConflict(entity: Entity): entity is Copied {
  return COPIED_TYPES.some((type) => type === entity.type)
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
