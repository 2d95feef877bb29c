import { newId } from '#core-model/ids'
import { isCopiedInConflict, makeConflictCopy } from '#core-model/records/conflicts'
import type { Entity } from '#core-model/records/entities'
import { mapSecrets, secretFieldsOf } from '#core-model/records/entity-secrets'
import { mergeFields } from '#core-model/records/merge'
import { recordName } from '#core-model/records/record-name'
import type { StoredRecord } from '#store/types'
import type { EntityService } from './context.ts'

interface Edit {
  /** The version that the person began with. A secret of it that is no longer known is empty. */
  opened: Entity
  edited: Entity
  stored: StoredRecord
}

/** Somebody else has changed the same fields. Their version is now called `other`. */
export interface Clash {
  id: string
  name: string
  other: string
  /** Whether it is a record of its own. */
  isCopied: boolean
}

/**
 * Saves an edit together with what others have changed since. If both have changed the same field, the record has what
 * was saved last, and the other version is kept as a copy.
 */
export async function saveEdit(
  entities: EntityService,
  { opened, edited, stored }: Edit,
): Promise<{ saved: StoredRecord; clash?: Clash }> {
  const { id, vaultId } = stored
  const { merged, hasConflict } = mergeFields(opened, stored, edited)
  // A login without its password asks for it. An empty one would be sent.
  const whole = mapSecrets(merged ?? { ...edited, id, vaultId }, secretFieldsOf(edited.type), (value, { isLogin }) =>
    isLogin && value === '' ? null : value,
  )
  if (merged && !hasConflict) return { saved: await entities.save(whole) }
  const isCopied = isCopiedInConflict(stored)
  // Before the record changes, of which it is a copy. It never takes the place of an earlier one.
  const copy = { ...makeConflictCopy(stored), id: newId() }
  // Both would listen on the same port.
  if (copy.type === 'port_forward_rule') copy.autoStart = 'none'
  // The group of ~/.ssh/config would write the copy into that file.
  if (copy.type === 'host' && stored.localOnly) copy.parentGroupId = null
  const other = isCopied ? await entities.save(copy, { copyOf: id, localOnly: stored.localOnly }) : stored
  const saved = await entities.save(whole)
  return { saved, clash: { id, name: recordName(saved) ?? '', other: recordName(other) ?? '', isCopied } }
}
