import { faultError } from '#core-model/connect/connect-fault'
import { isDeepStrictEqual } from 'node:util'
import type { MoveCopyInput } from '#contract/ipc/views/entities'
import { errorWithText } from '#core-model/error-text'
import { newRecord } from '#core-model/ids'
import type { Entity, Vault } from '#core-model/records/entities'
import { refsOf } from '#core-model/records/entity-rules'
import { findIn } from '#core-model/records/vault-records'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Group, Host } from '#core-model/hosts/hosts'
import { loginPlaceOf } from '#core-model/hosts/login-place'
import { forwardsMore } from '#core-model/keys/agents'
import type { PersonalCredential } from '#core-model/keys/credentials'
import { isSharedVault } from '#core-model/records/approvals'
import { writingOf } from '#core-model/records/stamps'
import { assertWritable, getVault, isPersonalKind, stripRowMeta } from '../vaults/vault-rules.ts'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import { cloudCredentialSecretNames } from '../credentials/cloud-secrets.ts'
import { passOnApprovals } from '../approvals/own-edits.ts'
import type { EntityService } from '../context.ts'
import { withoutSecrets } from '../credentials/credential-secrets.ts'
import type { HistoryRecord } from '../history/history-bounds.ts'
import { loadResolveSnapshot, type ResolveSnapshot } from '../hosts/hosts.ts'
import { type Place, routeLeftBehind } from '../hosts/inherited-route.ts'
import { getPersonalVault, ownedBy } from '../vaults/personal-vault.ts'
import { keepsItemsInTeam } from '../vaults/vault-policy.ts'
import { sortForWrite } from '../records/write-order.ts'
import { withInherited } from './inherited.ts'
import { buildPlan, type CopyPlan } from './plan.ts'
import { type NewIds, remap } from './remap.ts'
import { noteMove } from './unsent-moves.ts'

/**
 * Copies records into another vault under new ids, with everything that they need there. Returns the new ids of the
 * given records.
 */
export function copyEntities(entities: EntityService, input: MoveCopyInput): Promise<string[]> {
  return entities.transaction(async (inner) => {
    const { newIds } = await runCopy(inner, input)
    return input.ids.flatMap((id) => newIds.get(id) ?? [])
  })
}

/** What a move needs to be undone. */
export interface Move {
  /** As they were, with their secrets. */
  originals: readonly StoredRecord[]
  /** The copies that took their place, and what was copied along with them. */
  copies: readonly StoredRecord[]
  /** The ids of the copies by those of the originals. */
  newIds: NewIds
}

/**
 * Copying and deleting are one transaction, so a record is always in exactly one of the vaults. `me` is the signed-in
 * user: the history of other people stays where they have left it.
 */
export function moveEntities(
  entities: EntityService,
  input: MoveCopyInput,
  { me = null }: { me?: string | null } = {},
): Promise<Move> {
  return entities.transaction(async (inner) => {
    for (const id of input.ids) assertWritable(await getVault(inner.context, (await inner.require(id)).vaultId))
    const history = await historyToMove(inner, input.targetVaultId, me)
    const plan = await runCopy(inner, input, history)
    await passOnCloudSecrets(inner, plan)
    const links = input.linkMode === 'move-links' ? await unusedLinks(inner, plan.selected, plan.linkedCredentials) : []
    const originals: StoredRecord[] = []
    for (const id of [...plan.selected, ...links]) originals.push(await inner.require(id))
    const copies: StoredRecord[] = []
    for (const id of plan.copies.keys()) copies.push(await inner.require(plan.newIds.get(id)!))
    const newIds = new Map(plan.selected.values().map((id) => [id, plan.newIds.get(id)!]))
    await replaceRecords(inner, originals, newIds)
    await noteMove(inner.context.store, new Map(originals.map(({ id }) => [id, plan.newIds.get(id)!])))
    return { originals, copies, newIds }
  })
}

/** Refused if somebody has changed what was moved: their work would be lost. */
export function undoMove(entities: EntityService, { originals, copies, newIds }: Move): Promise<void> {
  return entities.transaction(async (inner) => {
    const oldIds = new Map(newIds.entries().map(([from, to]) => [to, from]))
    const gone: StoredRecord[] = []
    const linkedCredentials = new Map<string, StoredRecord>()
    for (const copy of copies) {
      const now = await inner.get(copy.id)
      const isUnchanged = now && isDeepStrictEqual(writingOf(now), writingOf(copy))
      if (!oldIds.has(copy.id)) {
        if (isUnchanged) linkedCredentials.set(copy.id, copy)
      } else if (isUnchanged) gone.push(copy)
      else throw errorWithText('CONFLICT_move')
    }
    const updatedAt = inner.context.clock()
    for (const original of sortForWrite(originals)) {
      // Somebody has edited it where it was, so it has returned there.
      const returned = await inner.get(original.id)
      if (returned && returned.updatedAt > original.updatedAt) continue
      const { seq: _seq, updatedBy: _updatedBy, ...content } = stripRowMeta(original)
      const options = { verbatim: true, localOnly: original.localOnly, copyOf: newIds.get(original.id) }
      await inner.save({ ...content, updatedAt }, options)
    }
    for (const id of await unusedLinks(inner, oldIds, linkedCredentials)) gone.push(linkedCredentials.get(id)!)
    await replaceRecords(inner, gone, oldIds)
  })
}

/** Deletes the records. Whatever leads to them from elsewhere leads to those with the new ids from now on. */
async function replaceRecords(
  entities: EntityService,
  records: readonly StoredRecord[],
  newIds: ReadonlyMap<string, string>,
): Promise<void> {
  await passOnPersonalCredentials(entities, newIds)
  await updateWorkspaces(entities, newIds)
  await passOnApprovals(entities, newIds)
  await entities.delete(records.map(({ id }) => id))
  entities.context.store.noteMoves(newIds)
}

/** Commands may contain what is not meant for a team. */
async function historyToMove(
  entities: EntityService,
  targetVaultId: string,
  me: string | null,
): Promise<HistoryRecord[]> {
  const isShared = !isPersonalKind(await getVault(entities.context, targetVaultId))
  const connections = await entities.listAll('connection_history')
  const commands = isShared ? [] : await entities.listAll('command_history')
  return [...connections, ...commands].filter(await ownedBy(entities.context, me))
}

/** A copy takes no history along; a move does, even if it is empty. */
async function runCopy(
  entities: EntityService,
  input: MoveCopyInput,
  history?: readonly HistoryRecord[],
): Promise<CopyPlan> {
  const { context } = entities
  const target = await getVault(context, input.targetVaultId)
  assertWritable(target)
  const personal = await getPersonalVault(context)
  const chosen: StoredRecord[] = []
  for (const id of input.ids) chosen.push(await entities.require(id))

  const sourceIds = new Set(chosen.map(({ vaultId }) => vaultId))
  const sharedIds = new Set<string>()
  for (const vaultId of sourceIds) {
    const source = await getVault(context, vaultId)
    if (isSharedVault(source)) sharedIds.add(vaultId)
    if (source.teamId !== target.teamId && keepsItemsInTeam(context, source))
      throw errorWithText('POLICY_LOCKED_inTeam', { vaultId })
  }
  const keepsPersonal =
    input.linkMode === 'keep-personal' && !isPersonalKind(target) && sourceIds.isSubsetOf(new Set([personal.id]))

  const whole = await withInherited(entities, chosen)
  const plan = await buildPlan(entities, whole, { target, keepsPersonal, history: history ?? [] })

  const { targetGroupId = null } = input
  const targetGroup = await entities.find('group', targetGroupId, target.id)
  if (targetGroupId !== null && !targetGroup) throw errorWithText('CROSS_VAULT_REF', { targetGroupId })
  const place = { vaultId: target.id, parentGroupId: targetGroupId }
  const now = context.clock()
  for (const source of sortForWrite([...plan.copies.values()])) {
    await yieldIfOverdue()
    const { seq: _seq, updatedBy: _updatedBy, ...content } = stripRowMeta(source)
    const isAlone = 'config' in content && !plan.copies.has(content.parentGroupId ?? '')
    const complete = isAlone ? await withRoute(entities, content, place, history !== undefined) : content
    const own = { id: plan.newIds.get(source.id)!, vaultId: target.id, createdAt: now, updatedAt: now }
    const copy: Entity = { ...remap(complete, plan.newIds, targetGroupId), ...own }
    if ('config' in copy) {
      if (keepsPersonal) copy.config = withoutLogin(copy.config)
      // Somebody else may have set it, and the person's own setting limits it only in a shared vault.
      const isUnlimited = sharedIds.has(source.vaultId) && !isSharedVault(target)
      const { agentForwarding = 'off' } = copy.config
      if (isUnlimited && forwardsMore(agentForwarding, context.settings()['ssh.agentForwarding']))
        delete copy.config.agentForwarding
    }
    await entities.save(copy, { verbatim: true, copyOf: source.id })
  }
  if (keepsPersonal) await savePersonalLogins(entities, plan, personal)
  return plan
}

/** A copy does without the password of a proxy that belongs to the groups above. */
async function withRoute(
  entities: EntityService,
  record: Host | Group,
  place: Place,
  isMoving: boolean,
): Promise<Entity> {
  const route = await routeLeftBehind(entities, record, place)
  return { ...record, config: { ...record.config, ...(isMoving ? route : withoutSecrets(route)) } }
}

function withoutLogin(config: ConfigOverrides): ConfigOverrides {
  const { username: _user, password: _password, identityId: _identity, keyId: _key, ...rest } = withoutSecrets(config)
  return { ...rest, credentialsFromPersonal: true }
}

async function savePersonalLogins(entities: EntityService, { copies, newIds }: CopyPlan, { id }: Vault): Promise<void> {
  const snapshot = await loadResolveSnapshot(entities)
  for (const source of copies.values()) {
    const copy = snapshot.hosts.get(newIds.get(source.id)!)
    if (source.type !== 'host' || !copy) continue
    const { effectiveUsername, effectivePassword, effectiveKeyId } = snapshot.resolve(source)
    await entities.save({
      ...newRecord(id, entities.context.clock()),
      type: 'personal_credential',
      targetHostId: copy.id,
      username: effectiveUsername.value,
      password: effectivePassword.value,
      keyId: effectiveKeyId.value,
      identityId: null,
      savedFor: loginPlaceOf(copy, snapshot.resolve(copy), snapshot.hosts),
    })
  }
}

/** Otherwise the person's own login would be deleted with the host that it was saved for. */
async function passOnPersonalCredentials(entities: EntityService, newIds: NewIds): Promise<void> {
  const { id } = await getPersonalVault(entities.context)
  const credentials = await entities.list('personal_credential', id)
  const served = new Set(credentials.map(({ targetHostId }) => targetHostId))
  const moving = credentials.flatMap((credential) => {
    const newHostId = newIds.get(credential.targetHostId)
    return newHostId && !served.has(newHostId) ? [{ credential, newHostId }] : []
  })
  await assertNoneIsLedElsewhere(entities, moving)
  for (const { credential, newHostId } of moving)
    await entities.save({ ...credential, targetHostId: newHostId, targetVaultId: undefined })
}

/** Outside a shared vault, nobody is asked before a login is sent to where somebody else has led its host. */
async function assertNoneIsLedElsewhere(
  entities: EntityService,
  moving: readonly { credential: PersonalCredential; newHostId: string }[],
): Promise<void> {
  const isShared = async (id: string) =>
    isSharedVault(await getVault(entities.context, (await entities.require(id)).vaultId))
  let snapshot: ResolveSnapshot | undefined
  for (const { credential, newHostId } of moving) {
    const { targetHostId, savedFor } = credential
    if (!savedFor || !(await isShared(targetHostId)) || (await isShared(newHostId))) continue
    snapshot ??= await loadResolveSnapshot(entities)
    const host = snapshot.hosts.get(targetHostId)!
    const resolved = snapshot.resolve(host)
    if (!resolved.credentialsFromPersonal.value) continue
    if (isDeepStrictEqual(savedFor, loginPlaceOf(host, resolved, snapshot.hosts))) continue
    const fault: ConnectFault = { kind: 'TEAM_HOST_CHANGED', host: host.label }
    throw faultError(fault, { hostId: host.id })
  }
}

/** A saved workspace goes on opening the hosts that have moved. */
async function updateWorkspaces(entities: EntityService, newIds: NewIds): Promise<void> {
  for (const workspace of await entities.listAll('workspace_template')) {
    const moved = remap(workspace, newIds, null)
    if (newIds.has(workspace.id) || isDeepStrictEqual(moved, workspace)) continue
    const { permission } = await getVault(entities.context, workspace.vaultId)
    if (permission !== 'view') await entities.save(moved)
  }
}

async function passOnCloudSecrets({ context }: EntityService, { copies, newIds }: CopyPlan): Promise<void> {
  const { secrets } = context.store
  for (const record of copies.values()) {
    if (record.type !== 'group' || !record.cloudSync) continue
    const newNames = cloudCredentialSecretNames(newIds.get(record.id)!)
    for (const [index, name] of cloudCredentialSecretNames(record.id).entries()) {
      const secret = await secrets.get(name)
      if (secret !== null) await secrets.set(newNames[index]!, secret)
    }
  }
}

/** The credentials that were copied along and that no remaining record uses. */
async function unusedLinks(
  entities: EntityService,
  moved: Pick<ReadonlySet<string>, 'has'>,
  linkedCredentials: CopyPlan['linkedCredentials'],
): Promise<string[]> {
  const unused = new Set(linkedCredentials.keys())
  // Identities come last: a host that still uses an identity also keeps its key.
  for (const type of ['host', 'group', 'personal_credential', 'identity'] as const)
    await mapInSlices(await entities.listAll(type), (record) => {
      if (!moved.has(record.id) && !unused.has(record.id))
        for (const { id } of refsOf(record)) if (findIn(record.vaultId, linkedCredentials, id)) unused.delete(id ?? '')
    })
  // Certificates are kept or deleted together with their keys.
  const isKept = (record: StoredRecord | undefined) => record?.type === 'certificate' && !unused.has(record.keyId)
  return [...unused].filter((id) => !isKept(linkedCredentials.get(id)))
}
