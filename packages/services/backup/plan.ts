/*
 * Compares the records of a backup or snapshot with the stored ones, describes the difference as a
 * plan, and carries out the parts that were chosen. Preview and restore both first settle what
 * each saved vault is to this person, then place its records and sort them into additions, changes
 * and removals. The restore computes all this again from the payload, so it acts on the state at
 * that moment and takes nothing but the choices from outside. Records that other people may have
 * written are tracked separately, because their extras and replacements have to be accepted.
 */
import type { RestorePlanView } from '#contract/ipc/views/data'
import { isSharedVault } from '#core-model/records/approvals'
import { isSameWriting } from '#core-model/records/conflicts'
import type { Entity, Vault } from '#core-model/records/entities'
import { recordName } from '#core-model/records/record-name'
import type { FileExtra } from '#core-model/records/file-extras'
import { isHistoryType } from '#core-model/records/history'
import type { RestoreChoices } from '#core-model/records/restore-plan'
import { yieldIfOverdue } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { extrasOfRecords, shownNames, withoutRecordExtras } from '../import/file-extras.ts'
import { storeSettings } from '../device/settings-storage.ts'
import { countsOf } from '../snapshots/file.ts'
import { visibleVaults } from '../vaults/vault-rules.ts'
import { hasOwnOrigin } from './origin.ts'
import type { BackupPayload } from './payload.ts'
import { isRestorable, place, type Placement, staysInTeam } from './placement.ts'
import { restorePlacement } from './restore.ts'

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
  /** The person's own records that a backup from elsewhere would replace. */
  replacedIds: Set<string>
}

const REPLACEMENTS = 'replacements'
const BACKGROUND: FileExtra = { id: 'background', kind: 'background' }

export async function previewRestore(
  entities: EntityService,
  payload: BackupPayload,
  source: RestoreSource,
): Promise<RestorePlanView> {
  const standing = await standingIn(entities, payload, source)
  const { isShared, isOwn, isHere } = standing
  // Gathered over all saved vaults, because the loop below plans one vault at a time: a record
  // saved in vault A that now sits in B would look like a removal from B. The records are not
  // validated yet, and Object() keeps a null among them from throwing.
  const savedIds = new Set(
    payload.vaults.flatMap(({ entities: records }) => records.map((record) => Object(record).id)),
  )
  const vaults: RestorePlanView['vaults'] = []
  let refused = 0
  for (const content of payload.vaults) {
    const { vault } = content
    // The content object is passed on uncopied, since isOwn recognises the vault object itself and
    // not its id.
    const plan = await planRestore(entities, { ...payload, vaults: [content] }, source, standing)
    const { add, change, extras } = plan
    refused += plan.refused
    // What has moved from one saved vault to another since.
    const remove = plan.remove.filter(({ id }) => !savedIds.has(id))
    // Device data is restored without asking if an own vault comes with it, so it is offered as a
    // choice just for the others. This alone is enough to list a vault whose records are
    // unchanged.
    if (payload.device !== undefined && !isShared(vault) && !isOwn(vault)) extras.push(BACKGROUND)
    if (add.length + change.length + remove.length + extras.length === 0) continue
    const removeIds = remove.map(({ id }) => id)
    vaults.push({
      id: vault.id,
      name: vault.name,
      isShared: isShared(vault),
      isHere: isHere(vault),
      add: countsOf(add),
      change: countsOf(change),
      remove: countsOf(remove),
      removeIds,
      extras,
    })
  }
  return { vaults, refused }
}

/** Must run in a transaction. */
export async function restoreChosen(
  entities: EntityService,
  payload: BackupPayload,
  source: RestoreSource,
  choices: RestoreChoices,
) {
  const standing = await standingIn(entities, payload, source)
  const { isShared, isOwn, isHere } = standing
  // Those that cannot be restored stay in, so that the report says so.
  const vaults = payload.vaults.filter(
    ({ vault }) => !isShared(vault) || choices.vaultIds.includes(vault.id) || (!isHere(vault) && staysInTeam(vault)),
  )
  const plan = await planRestore(entities, { ...payload, vaults }, source, standing)
  // Deletes no more than the intersection of the choice and the new plan. If a and b were chosen
  // and the plan now holds b and c, only b goes. Without removeIds, the whole planned list is
  // deleted.
  if (choices.removeIds) {
    const planned = new Set(choices.removeIds)
    plan.remove = plan.remove.filter(({ id }) => planned.has(id))
  }
  const isAllowed = ({ id }: FileExtra) => choices.extras.includes(id)
  const refused = plan.extras.filter((extra) => !isAllowed(extra))
  // In a snapshot nothing counts as foreign, so all its targets are written as they are.
  const isForeign = ({ id }: Entity) => source === 'backup' && plan.foreignIds.has(id)
  const own = plan.targets.filter((target) => !isForeign(target))
  // Refusing the replacements drops just the targets that would overwrite the person's own
  // records. Foreign records that are new here are still written.
  const isKept = refused.some(({ id }) => id === REPLACEMENTS) ? plan.replacedIds : new Set()
  const foreign = plan.targets.filter((target) => isForeign(target) && !isKept.has(target.id))
  const targets = [...own, ...withoutRecordExtras(foreign, refused)]
  // The claims, the refused count and the unreadable records come along from the plan, so the
  // report covers them too.
  const report = await restorePlacement(entities, { ...plan, targets })
  // Cannot hit a record that was just written, because the plan leaves the ids of its targets out
  // of the removals.
  await entities.delete(plan.remove.map(({ id }) => id))

  const settings = plan.extras.flatMap((extra) =>
    extra.kind === 'setting' && isAllowed(extra) ? [[extra.name, extra.value] as const] : [],
  )
  if (settings.length > 0) await storeSettings(entities.context, Object.fromEntries(settings))
  const restoresDevice = choices.extras.includes(BACKGROUND.id) || vaults.some(({ vault }) => isOwn(vault))
  return { plan, report, device: restoresDevice ? payload.device : undefined }
}

/**
 * Looks up each placed record by id: one that is not stored is an addition, one that differs is a
 * change. A backup returns before the last part, so its list of removals stays empty.
 */
async function planRestore(
  entities: EntityService,
  payload: BackupPayload,
  source: RestoreSource,
  { isShared, isOwn }: Standing,
): Promise<Plan> {
  const placement = await place(entities, payload, isOwn)
  // Snapshots hold no history, except for old ones. What is there stays.
  const isCovered = ({ type }: Entity) => source === 'backup' || !isHistoryType(type)
  const targets = placement.targets.filter(isCovered)
  const plan: Plan = { ...placement, targets, add: [], change: [], remove: [], extras: [], replacedIds: new Set() }
  const sharedIds = new Set((await visibleVaults(entities.context)).filter(isShared).map(({ id }) => id))
  const foreign: Entity[] = []
  const names: string[] = []
  for (const target of plan.targets) {
    await yieldIfOverdue()
    const stored = await entities.get(target.id)
    // An identical record is in neither list and asks for no extras, but it stays in the targets,
    // which protects it from removal below.
    if (stored && isSameWriting(stored, target)) continue
    ;(stored ? plan.change : plan.add).push(target)
    if (!plan.foreignIds.has(target.id)) continue
    foreign.push(target)
    // A shared vault comes back only if it is chosen.
    if (!stored || stored.type === 'synced_settings' || sharedIds.has(stored.vaultId)) continue
    plan.replacedIds.add(target.id)
    names.push(recordName(stored) ?? stored.type)
  }
  if (source === 'backup') {
    const extras = await extrasOfRecords(entities, foreign)
    if (names.length > 0)
      extras.unshift({ id: REPLACEMENTS, kind: 'replacements', count: names.length, names: shownNames(names) })
    return { ...plan, extras }
  }

  // Unreadable records count as present in the snapshot. Otherwise their stored counterparts would
  // be deleted without anything to replace them.
  const keptIds = new Set([...plan.targets, ...plan.unreadable].map(({ id }) => id))
  for (const { id, permission } of await visibleVaults(entities.context)) {
    if (permission === 'view' || !payload.vaults.some(({ vault }) => vault.id === id)) continue
    // Record types that a restore leaves out, such as session logs, are missing from the targets
    // even if they were saved. Without these checks, each of them would be taken for a removal.
    for (const record of await entities.context.store.listItems({ vaultId: id }))
      if (!keptIds.has(record.id) && isRestorable(record) && isCovered(record)) plan.remove.push(record)
  }
  return plan
}

interface Standing {
  isHere: (vault: Vault) => boolean
  isShared: (vault: Vault) => boolean
  /** Whether the content comes from a vault that only this person can write. */
  isOwn: (vault: Vault) => boolean
}

/** What a saved vault is to this person now, whatever the file says. */
async function standingIn(
  { context }: EntityService,
  payload: BackupPayload,
  source: RestoreSource,
): Promise<Standing> {
  // The vault as it is here takes precedence, so a file that describes a shared vault as a
  // personal one changes nothing. The file's own description counts only for a vault that is not
  // visible here.
  const byId = new Map((await visibleVaults(context)).map((vault) => [vault.id, vault]))
  const isShared = (vault: Vault) => isSharedVault(byId.get(vault.id) ?? vault)
  // Not by id: a file could have the same vault twice.
  const own = new Set<Vault>()
  for (const content of payload.vaults) {
    const { vault } = content
    if (!byId.has(vault.id) || isShared(vault)) continue
    // A snapshot needs no proof of origin. For a backup, the proof is checked per content, so of
    // two entries with the same vault id one can be own and the other not.
    if (source === 'snapshot' || (await hasOwnOrigin(context, content, payload.device))) own.add(vault)
  }
  return { isHere: ({ id }) => byId.has(id), isShared, isOwn: (vault) => own.has(vault) }
}
