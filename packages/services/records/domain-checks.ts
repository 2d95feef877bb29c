import { internalError } from '#core-model/errors'
import type { Entity, Vault } from '#core-model/records/entities'
import {
  validateGroupParent,
  validateHostChain,
  validateTagUnique,
  validateVaultRefs,
  validateWorkspace,
} from '#core-model/records/entity-rules'
import type { Group, Host } from '#core-model/hosts/hosts'
import { findIn } from '#core-model/records/vault-records'
import { isId } from '#core-model/ids'
import { isHeld, isPersonalKind, throwIfInvalid } from '../vaults/vault-rules.ts'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'

interface Write {
  entity: Entity
  vault: Vault
  stored: StoredRecord | undefined
  /** Whether the record may refer to missing records. Whatever needs them then says so. */
  keepsMissing: boolean
}

/**
 * Refuses a write that would make the library inconsistent. Values that the record already had are not checked again:
 * otherwise a deleted jump host, or conflicting changes by two devices, would block every other change of the record.
 */
export async function validateDomain(store: Store, { entity, vault, stored, keepsMissing }: Write): Promise<void> {
  const targets = await referencedBy(entity, store)
  const held = new Set((await store.listVaults()).filter(isHeld).map(({ id }) => id))
  const knownIds = idsIn(stored)
  for (const { id, vaultId } of targets.values())
    if (held.has(vaultId) && !knownIds.has(id))
      throw internalError('VALIDATION', 'The referenced item is in a vault that is not in use on this device', { id })
  if (!keepsMissing) throwIfInvalid(validateVaultRefs(entity, (id) => (knownIds.has(id) ? null : targets.get(id))))

  switch (entity.type) {
    case 'group':
    case 'host': {
      const before = stored?.type === entity.type ? stored : undefined
      if (entity.parentGroupId !== (before?.parentGroupId ?? null)) await validateParent(store, entity, keepsMissing)
      const { hostChain = [] } = entity.config
      const hasNewChain = hostChain.join() !== before?.config.hostChain?.join()
      const hosts = [...targets.values()].filter(({ type, vaultId }) => type === 'host' && vaultId === vault.id)
      const known = keepsMissing ? hostChain.map((id) => ({ id })) : hosts
      if (hasNewChain) throwIfInvalid(validateHostChain(entity, hostChain, known))
      return
    }
    case 'tag': {
      const isRenamed = stored?.type !== 'tag' || stored.name !== entity.name
      if (isRenamed) throwIfInvalid(validateTagUnique(entity, await store.listItems({ type: 'tag' })))
      return
    }
    case 'workspace_template':
      return throwIfInvalid(validateWorkspace(entity))
    case 'port_forward_rule':
      if (findIn(vault.id, targets, entity.hostId)?.type === 'host') return
      throw internalError('VALIDATION', 'Forwarding rule must reference an existing host', { path: 'hostId' })
    case 'personal_credential':
      if (isPersonalKind(vault)) return
      throw internalError('VALIDATION', 'Personal credentials must live in the personal vault')
    default:
  }
}

/** The stored records that this one refers to. Missing ones are ignored. */
async function referencedBy(entity: Entity, store: Store): Promise<Map<string, StoredRecord>> {
  const targets = new Map<string, StoredRecord>()
  for (const id of idsIn(entity)) {
    const target = await store.getItem(id)
    if (target) targets.set(id, target)
  }
  return targets
}

function idsIn(record: Readonly<Entity> | undefined): Set<string> {
  const { id: _id, vaultId: _vaultId, updatedBy: _updatedBy, ...content } = record ?? {}
  const ids = new Set<string>()
  const collect = (value: unknown): void => {
    if (isId(value)) ids.add(value)
    else if (typeof value === 'object' && value !== null) Object.values(value).forEach(collect)
  }
  collect(content)
  return ids
}

async function validateParent(store: Store, { id, parentGroupId }: Group | Host, isRestored: boolean): Promise<void> {
  const ancestors = new Map<string, Group>()
  for (let groupId = parentGroupId; groupId !== null && !ancestors.has(groupId);) {
    const group = await store.getItem(groupId)
    if (!group) break
    if (group.type !== 'group') throw internalError('VALIDATION', 'Parent is not a group')
    ancestors.set(groupId, group)
    groupId = group.parentGroupId
  }
  // Two devices may have moved two groups into each other. Both are shown at the top, and restored.
  if (!isRestored) throwIfInvalid(validateGroupParent(id, parentGroupId, ancestors))
}
