import { errorWithText } from '#core-model/error-text'
import { copyEntities } from '#services/copy/copy'
import type { EntityService } from '#services/context'
import { saveEdit } from '#services/records/edits'
import { bulkEditHosts, moveToGroup, undo } from '#services/hosts/host-edits'
import { saveJumpHosts } from '#services/hosts/jump-hosts'
import { checkCopyOut, checkKeysOnly } from '#services/account/team-rules'
import { filterInSlices, mapInSlices } from '#store/time-slice'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { maskResolved, openedVersion, redactEntity, restoreSecrets } from '../ipc/secret-mask.ts'

/**
 * The records in the vaults. Windows get them without their secrets, and a team's policies are checked before every
 * write.
 */
export function registerEntityHandlers(router: Router, container: AppContainer): void {
  const entities = () => container.app.entities.by('person')
  /** Also finds a record that has moved to another vault. */
  const follow = async (records: EntityService, id: string) => {
    // A snapshot may have brought the record back under its old id, beside the one that has moved.
    const record = await records.get(id)
    const newId = !record && container.app.store.movedTo(id)
    return newId ? records.get(newId) : record
  }

  /** The hosts of ~/.ssh/config that are chosen, or are in a chosen group. */
  async function linkedAmong(ids: readonly string[]) {
    const { hosts, groupId } = await container.sshConfig.state()
    // A set of all ids would be made in one go, which takes 10 ms for 20,000.
    const linked = new Set([groupId, ...hosts.map(({ hostId }) => hostId)])
    const chosen = new Set<string | null>(await filterInSlices(ids, (id) => linked.has(id)))
    return hosts.filter(({ hostId }) => chosen.has(hostId) || chosen.has(groupId))
  }

  /** No record can hold a ProxyCommand, and without it a copy would lead to whatever has the same address here. */
  async function checkWay(ids: readonly string[]): Promise<void> {
    const host = (await linkedAmong(ids)).find(({ proxyCommand }) => proxyCommand)
    if (host) throw errorWithText('FORBIDDEN_proxyCommand', { host: host.alias })
  }

  router.handle('vaults.list', () => container.app.vaults.list())
  router.handle('entities.list', async ({ type, vaultId, ids }) => {
    const records = vaultId ? await entities().list(type, vaultId) : await entities().listAll(type)
    const wanted = ids && new Set(ids)
    return mapInSlices(wanted ? records.filter(({ id }) => wanted.has(id)) : records, redactEntity)
  })
  router.handle('entities.get', async ({ id, isFollowed }) => {
    const record = await (isFollowed ? follow(entities(), id) : entities().get(id))
    return record ? redactEntity(record) : null
  })
  router.handle('hosts.resolve', async ({ hostId }) => maskResolved(await container.app.hosts.resolve(hostId)))
  router.handle('hosts.saveJumpHosts', ({ vaultId, jump }) => saveJumpHosts(entities(), vaultId, jump))

  router.handle('entities.save', async ({ entity, opened }, { senderId }) => {
    const { vaultId = entity.vaultId } = (opened && (await follow(entities(), entity.id))) ?? {}
    await checkKeysOnly(container.app, { ...entity, vaultId })
    // In one transaction, or what another window saves between the two would be lost.
    const { saved, clash } = await entities().transaction(async (inner): ReturnType<typeof saveEdit> => {
      if (!opened) return { saved: await inner.save(restoreSecrets(entity, await inner.get(entity.id))) }
      const stored = await follow(inner, entity.id)
      if (!stored) throw errorWithText('NOT_FOUND_record')
      const before = openedVersion(opened, stored)
      return saveEdit(inner, { opened: before, edited: restoreSecrets(entity, before), stored })
    })
    if (clash) container.options.events.emitTo(senderId, 'entities.clashed', clash)
    return redactEntity(saved)
  })
  router.handle('entities.duplicate', async ({ id }) => {
    await checkWay([id])
    return redactEntity(await entities().duplicate(id))
  })
  router.handle('entities.delete', async ({ ids }) => {
    const isLinked = (await linkedAmong(ids)).length > 0
    const undoId = await container.undoable.delete(ids)
    // Their entries in ~/.ssh/config are deleted too, and no record holds all that they say.
    return isLinked ? undefined : undoId
  })

  router.handle('entities.move', async (input) => {
    await checkWay(input.ids)
    await checkCopyOut(container.app, input.ids, input.targetVaultId)
    return container.undoable.move(input)
  })
  router.handle('entities.undoById', ({ undoId }) => container.undoable.undo(undoId))
  router.handle('entities.copy', async (input) => {
    await checkWay(input.ids)
    await checkCopyOut(container.app, input.ids, input.targetVaultId)
    return copyEntities(entities(), input)
  })
  router.handle('entities.moveToGroup', ({ ids, parentGroupId }) => moveToGroup(entities(), ids, parentGroupId))
  router.handle('entities.bulkEditHosts', ({ ids, edit }) => bulkEditHosts(entities(), ids, edit))
  router.handle('entities.undo', ({ op }) => undo(entities(), op))
}
