type InVault = { vaultId: string }
type ById<Item extends InVault> = ReadonlyMap<string, Item>

/**
 * The record that another record of this vault refers to. A record of another vault counts as missing: otherwise,
 * somebody who can write in one vault could make the records of another act for them.
 */
export function findIn<Item extends InVault>(
  vaultId: string,
  records: ById<Item>,
  id: string | null | undefined,
): Item | undefined {
  const record = id ? records.get(id) : undefined
  return record?.vaultId === vaultId ? record : undefined
}

/** Whether the reference leads into another vault. False if there is no such record at all. */
export function isForeign(vaultId: string, records: ById<InVault>, id: string | null): boolean {
  return (records.get(id ?? '')?.vaultId ?? vaultId) !== vaultId
}
