import type { RestorePlanView } from '#contract/ipc/views/data'
import { isSharedVault } from '#core-model/records/approvals'
import type { Entity, Vault } from '#core-model/records/entities'
import type { FileExtra } from '#core-model/records/file-extras'
import type { RestoreChoices } from '#core-model/records/restore-plan'
import { yieldIfOverdue } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { extrasOfRecords, withoutRecordExtras } from '../file-extras.ts'
import { storeSettings } from '../settings-storage.ts'
import { countsOf } from '../snapshots/file.ts'
import { visibleVaults } from '../vault-rules.ts'
import type { BackupPayload } from './payload.ts'
import { isRestorable, place, type Placement, staysInTeam } from './placement.ts'
import { differs, restorePlacement } from './restore.ts'

/**
 * A snapshot was written by this device, and brings a vault back to exactly what it held. A backup may come from
 * somebody else, and removes nothing.
 */
export type RestoreSource = 'snapshot' | 'backup'

interface Plan extends Placement {
  add: Entity[]
  change: Entity[]
  remove: Entity[]
  extras: FileExtra[]
}

const BACKGROUND: FileExtra = { id: 'background', kind: 'background' }

export async function previewRestore(
  entities: EntityService,
  payload: BackupPayload,
  source: RestoreSource,
): Promise<RestorePlanView> {
  const { isShared, isOwn } = await standingIn(entities)
  const vaults: RestorePlanView['vaults'] = []
  for (const content of payload.vaults) {
    const { vault } = content
    const { add, change, remove, extras } = await planRestore(entities, { ...payload, vaults: [content] }, source)
    if (payload.device !== undefined && !isShared(vault) && !isOwn(vault)) extras.push(BACKGROUND)
    if (add.length + change.length + remove.length + extras.length === 0) continue
    const counts = { add: countsOf(add), change: countsOf(change), remove: countsOf(remove) }
    const removeIds = remove.map(({ id }) => id)
    vaults.push({ id: vault.id, name: vault.name, isShared: isShared(vault), ...counts, removeIds, extras })
  }
  return { vaults }
}

/** Must run in a transaction. */
export async function restoreChosen(
  entities: EntityService,
  payload: BackupPayload,
  source: RestoreSource,
  choices: RestoreChoices,
) {
  const { isShared, isOwn, isHere } = await standingIn(entities)
  // Those that cannot be restored stay in, so that the report says so.
  const vaults = payload.vaults.filter(
    ({ vault }) => !isShared(vault) || choices.vaultIds.includes(vault.id) || (!isHere(vault) && staysInTeam(vault)),
  )
  const plan = await planRestore(entities, { ...payload, vaults }, source)
  if (choices.removeIds) {
    const planned = new Set(choices.removeIds)
    plan.remove = plan.remove.filter(({ id }) => planned.has(id))
  }
  const isAllowed = ({ id }: FileExtra) => choices.extras.includes(id)
  const refused = plan.extras.filter((extra) => !isAllowed(extra))
  const isForeign = ({ id }: Entity) => source === 'backup' && plan.foreignIds.has(id)
  const own = plan.targets.filter((target) => !isForeign(target))
  const targets = [...own, ...withoutRecordExtras(plan.targets.filter(isForeign), refused)]
  const report = await restorePlacement(entities, { ...plan, targets })
  await entities.delete(plan.remove.map(({ id }) => id))

  const settings = plan.extras.flatMap((extra) =>
    extra.kind === 'setting' && isAllowed(extra) ? [[extra.name, extra.value] as const] : [],
  )
  if (settings.length > 0) await storeSettings(entities.context, Object.fromEntries(settings))
  const restoresDevice = choices.extras.includes(BACKGROUND.id) || vaults.some(({ vault }) => isOwn(vault))
  return { plan, report, device: restoresDevice ? payload.device : undefined }
}

async function planRestore(entities: EntityService, payload: BackupPayload, source: RestoreSource): Promise<Plan> {
  const plan: Plan = { ...(await place(entities, payload)), add: [], change: [], remove: [], extras: [] }
  const foreign: Entity[] = []
  for (const target of plan.targets) {
    await yieldIfOverdue()
    const stored = await entities.get(target.id)
    if (stored && !differs(stored, target)) continue
    ;(stored ? plan.change : plan.add).push(target)
    if (plan.foreignIds.has(target.id)) foreign.push(target)
  }
  if (source === 'backup') return { ...plan, extras: await extrasOfRecords(entities, foreign) }

  const keptIds = new Set([...plan.targets, ...plan.unreadable].map(({ id }) => id))
  for (const { id, permission } of await visibleVaults(entities.context)) {
    if (permission === 'view' || !payload.vaults.some(({ vault }) => vault.id === id)) continue
    for (const record of await entities.context.store.listItems({ vaultId: id }))
      if (!keptIds.has(record.id) && isRestorable(record)) plan.remove.push(record)
  }
  return plan
}

/** What a saved vault is to this person now, whatever the file says. */
async function standingIn({ context }: EntityService) {
  const byId = new Map((await visibleVaults(context)).map((vault) => [vault.id, vault]))
  const isHere = ({ id }: Vault) => byId.has(id)
  const isShared = (vault: Vault) => isSharedVault(byId.get(vault.id) ?? vault)
  return { isHere, isShared, isOwn: (vault: Vault) => isHere(vault) && !isShared(vault) }
}
