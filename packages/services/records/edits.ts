import { newId } from '#core-model/ids'
import { isCopiedInConflict, makeConflictCopy } from '#core-model/records/conflicts'
import type { Entity } from '#core-model/records/entities'
import { mapSecrets, secretFieldsOf } from '#core-model/records/entity-secrets'
import { mergeFields } from '#core-model/records/merge'
import { recordName } from '#core-model/records/record-name'
import type { StoredRecord } from '#store/types'
import type { EntityService } from '../context.ts'
import { mayAdd } from '../vaults/vault-policy.ts'
import { getVault } from '../vaults/vault-rules.ts'

interface Edit {
  /** The version that the person began with. A secret of it that is no longer known is empty. */
  opened: Entity
  edited: Entity
  stored: StoredRecord
}

/** Somebody else has changed the same fields. The version that is not in the record is now called `other`. */
interface Clash {
  id: string
  name: string
  other: string
  /** Whether it is a record of its own. */
  isCopied: boolean
  /** Whether it is what the person has saved. */
  isOwn: boolean
}

/**
 * Saves an edit together with what others have changed since. If both have changed the same field, the record has what
 * was saved last, and the other version is kept as a copy. Where the person may not add such a record, the copy stays on
 * this device until they may, so it is their own version.
 */
export async function saveEdit(
  entities: EntityService,
  { opened, edited, stored }: Edit,
): Promise<{ saved: StoredRecord; clash?: Clash }> {
  const { id, vaultId } = stored
  const { merged, hasConflict } = mergeFields(opened, stored, edited)
  const mine = withoutEmptyLogins(merged ?? { ...edited, id, vaultId })
  if (merged && !hasConflict) return { saved: await entities.save(mine) }
  const isCopied = isCopiedInConflict(stored)
  const isOwn = isCopied && !mayAdd(entities.context, stored, await getVault(entities.context, vaultId))
  const theirs = isOwn ? withoutEmptyLogins(mergeFields(opened, edited, stored).merged ?? stored) : stored
  const [kept, replaced] = isOwn ? [theirs, mine] : [mine, theirs]
  // Before the record changes, of which it is a copy. It never takes the place of an earlier one.
  const copy = { ...makeConflictCopy(replaced), id: newId() }
  // Both would listen on the same port.
  if (copy.type === 'port_forward_rule') copy.autoStart = 'none'
  // The group of ~/.ssh/config would write the copy into that file.
  if (copy.type === 'host' && stored.localOnly) copy.parentGroupId = null
  const options = { copyOf: id, localOnly: stored.localOnly, mayWait: true }
  const other = isCopied ? await entities.save(copy, options) : stored
  const saved = await entities.save(kept)
  return { saved, clash: { id, name: recordName(saved) ?? '', other: recordName(other) ?? '', isCopied, isOwn } }
}

/** A login without its password asks for it. An empty one would be sent. */
const withoutEmptyLogins = (record: Entity): Entity =>
  mapSecrets(record, secretFieldsOf(record.type), (value, { isLogin }) => (isLogin && value === '' ? null : value))
