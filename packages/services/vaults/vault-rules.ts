/*
 * Shared checks on vaults and records, built on the store's list of vaults. Held vaults are
 * filtered out of lists, and looking one up by id fails with a reason of its own. The assertions
 * throw errors that callers can pass on, and return nothing when all is well.
 */
import { errorWithText } from '#core-model/error-text'
import type { Entity, Vault } from '#core-model/records/entities'
import type { RuleResult } from '#core-model/records/entity-rules'
import { CoreModelErrorCode, internalError } from '#core-model/errors'
import { isEditable } from '#core-model/records/rights'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'

/** Services have this, and so does the store of a transaction. */
type Context = { store: Pick<Store, 'listVaults'> }

/** A held vault stays on the device, but is neither shown nor used. */
export function isHeld(vault: Vault): boolean {
  return vault.held !== undefined
}

export async function visibleVaults({ store }: Context): Promise<Vault[]> {
  return (await store.listVaults()).filter((vault) => !isHeld(vault))
}

export async function heldVaultIds({ store }: Context): Promise<Set<string>> {
  return new Set((await store.listVaults()).filter(isHeld).map(({ id }) => id))
}

/**
 * Returns the given array itself if no vault is held, so callers should not change the result in
 * place.
 */
export async function withoutHeld<Item extends StoredRecord>(context: Context, records: Item[]): Promise<Item[]> {
  const held = await heldVaultIds(context)
  return held.size > 0 ? records.filter(({ vaultId }) => !held.has(vaultId)) : records
}

/**
 * Tells a vault that is gone from one that is held, which stays on the device.
 */
export async function getVault(context: Context, vaultId: string): Promise<Vault> {
  const vault = (await context.store.listVaults()).find(({ id }) => id === vaultId)
  if (!vault) throw errorWithText('VAULT_NOT_FOUND_gone')
  if (isHeld(vault)) throw errorWithText('VAULT_NOT_FOUND_closed')
  return vault
}

export function isPersonalKind({ kind }: Vault): boolean {
  return kind !== 'team'
}

export function assertWritable(vault: Vault): void {
  if (!isEditable(vault)) throw errorWithText('PERMISSION_DENIED_viewOnly', { vaultId: vault.id, vault: vault.name })
}

export function throwIfInvalid(result: RuleResult): void {
  if (result.ok) return
  const { errors } = result
  // The first error supplies the code and the message, and the full list goes along as details. An
  // empty list falls back to the general validation code.
  throw internalError(errors[0]?.code ?? CoreModelErrorCode.VALIDATION, errors[0]?.message ?? 'Invalid', { errors })
}

export function stripRowMeta(record: StoredRecord): Entity {
  // Removes the fields that the store adds to a record. A new field of that kind must be listed
  // here, or it stays in the entity.
  const { revision: _revision, dirty: _dirty, localOnly: _localOnly, ...entity } = record
  return entity
}
