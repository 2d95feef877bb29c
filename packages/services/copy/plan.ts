import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import type { EntityType } from '#core-model/base'
import type { Vault } from '#core-model/records/entities'
import { newId } from '#core-model/ids'
import { equalityKeys } from '#core-model/records/equality'
import { tagKey } from '#core-model/records/tags'
import { isPersonalKind } from '../vaults/vault-rules.ts'
import { indexInSlices, yieldIfOverdue } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import type { EntityService } from '../context.ts'
import { dependantsIn } from '../records/dependants.ts'
import type { HistoryRecord } from '../history/history-bounds.ts'

const CREDENTIAL_LINK_TYPES: readonly EntityType[] = ['identity', 'key', 'certificate']

/** All ids in the plan are those of the originals, except for the values of `newIds`. */
export interface CopyPlan {
  /** The records to write. */
  copies: Map<string, StoredRecord>
  /** The chosen records with their content and dependants. When moving, these are deleted. */
  selected: Set<string>
  /** The identities, keys and certificates that go along because others use them, by id. */
  linkedCredentials: Map<string, StoredRecord>
  /** The ids in the target vault: new ones, or those of equal tags and credentials that it has already. */
  newIds: Map<string, string>
}

interface PlanOptions {
  target: Vault
  /** Leaves out the credentials of hosts. */
  keepsPersonal: boolean
  /** What else goes along with hosts. */
  history: readonly HistoryRecord[]
}

export async function buildPlan(
  entities: EntityService,
  chosen: readonly StoredRecord[],
  { target, keepsPersonal, history }: PlanOptions,
): Promise<CopyPlan> {
  const plan: CopyPlan = { copies: new Map(), selected: new Set(), linkedCredentials: new Map(), newIds: new Map() }
  const likenessOf = await likenessIn(entities)
  const known = new Map<string, string>()
  for (const type of ['tag', ...CREDENTIAL_LINK_TYPES] as const)
    for (const record of await entities.list(type, target.id)) {
      await yieldIfOverdue()
      const likeness = likenessOf(record)
      if (likeness !== undefined) known.set(likeness, record.id)
    }
  const historyByHost = Map.groupBy(history, ({ vaultId, hostId }) => `${vaultId}/${hostId}`)
  const dependantsOf = dependantsIn(entities)

  const added: StoredRecord[] = []
  const add = (record: StoredRecord): void => {
    added.push(record)
    const likeness = likenessOf(record)
    const same = likeness === undefined ? undefined : known.get(likeness)
    const id = same ?? newId()
    plan.newIds.set(record.id, id)
    if (same === undefined) plan.copies.set(record.id, record)
    if (likeness !== undefined) known.set(likeness, id)
  }
  const select = async (record: StoredRecord): Promise<void> => {
    if (plan.selected.has(record.id)) return
    assertMayCopyTo(record, target)
    await yieldIfOverdue()
    plan.selected.add(record.id)
    add(record)
    if (record.type === 'snippet_package') return
    for (const entry of historyByHost.get(`${record.vaultId}/${record.id}`) ?? []) await select(entry)
    for (const member of await dependantsOf(record)) if (member.type !== 'personal_credential') await select(member)
  }

  for (const record of chosen) await select(record)
  // The loop also visits the entries that it adds.
  for (const record of added) {
    await yieldIfOverdue()
    if (record.type === 'port_forward_rule' && !plan.copies.has(record.hostId))
      throw errorWithText('VALIDATION_ruleAlone')
    const certificates = record.type === 'key' ? await dependantsOf(record) : []
    for (const id of [...linksOf(record, keepsPersonal), ...certificates.map((certificate) => certificate.id)]) {
      const linked = id && !plan.newIds.has(id) ? await entities.get(id) : undefined
      if (linked?.vaultId !== record.vaultId) continue
      add(linked)
      if (CREDENTIAL_LINK_TYPES.includes(linked.type)) plan.linkedCredentials.set(linked.id, linked)
    }
  }
  return plan
}

/** Returns a text that only equal tags and credentials have in common. A vault needs each of them once. */
async function likenessIn(entities: EntityService): Promise<(record: StoredRecord) => string | undefined> {
  const keys = await indexInSlices(await entities.listAll('key'), ({ id }) => id)
  const equalityOf = equalityKeys((id) => keys.get(id))
  return (record) => {
    if (record.type === 'tag') return `tag ${tagKey(record.name)}`
    return CREDENTIAL_LINK_TYPES.includes(record.type) ? equalityOf(record) : undefined
  }
}

function assertMayCopyTo(record: StoredRecord, target: Vault): void {
  if (record.vaultId === target.id) throw internalError('VALIDATION', 'Entity is already in the target vault')
  if (record.type === 'personal_credential')
    throw internalError('VALIDATION', 'Personal credentials cannot be copied to another vault')
  if (record.type === 'key' && record.keyType === 'hardware' && !isPersonalKind(target))
    throw errorWithText('VALIDATION_hardwareKey')
}

/** The records without which this one would not work. Excludes jump hosts, the targets of snippets, and panes. */
function linksOf(record: StoredRecord, keepsPersonal: boolean): (string | null | undefined)[] {
  switch (record.type) {
    case 'host':
    case 'group': {
      const { identityId, keyId, startupSnippetId } = record.config
      const credentials = keepsPersonal ? [] : [identityId, keyId]
      return [...credentials, startupSnippetId, ...(record.type === 'host' ? record.tagIds : [])]
    }
    case 'identity':
    case 'certificate':
      return [record.keyId]
    case 'snippet':
      return [record.packageId, ...(record.targetTagRule?.tagIds ?? [])]
    default:
      return []
  }
}
