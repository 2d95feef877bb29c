/*
 * Sends moves, copies, edits and deletions of hosts to the main process. Moves and bulk edits turn
 * the reply into an undo action: undoOf wraps an inverse operation, undoById an id. Most failures
 * end in a plain error toast, but moveHosts and bulkEditHosts also tell apart a request that left
 * some records changed.
 */
import type { BulkHostEdit, InverseOp, MoveCopyInput } from '#contract/ipc/views/entities'
import { isVelmarchError, messageOf } from '#core-model/errors'
import type { Group, Host } from '#core-model/hosts/hosts'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { queryClient, queryKeys } from '../../../state/queries.ts'
import { type Undo, deleteRecords, undoAction, undoById } from '../../../workspace/deletion.ts'

// Each of these shows its result as a toast. The lists update through the main process's change events.

const t = i18n.getFixedT(null, 'hosts')

export const refreshLists = (): void => void queryClient.invalidateQueries({ queryKey: queryKeys.entities })

/** Without a target, each host moves to the top level of its own vault. */
export async function moveHosts(hosts: readonly Host[], target: Group | null, targetName: string): Promise<void> {
  const parentGroupId = target?.id ?? null
  // Hosts that are already in the target are neither sent nor counted. If one of three is there,
  // the toast speaks of 2, and if all are, nothing happens.
  const moving = hosts.filter((host) => host.parentGroupId !== parentGroupId)
  // Hosts from another vault need a request of their own, because entities.moveToGroup names no
  // target vault. Without a target, no host changes its vault.
  const isAcross = ({ vaultId }: Host) => target !== null && vaultId !== target.vaultId
  const [within, across] = [idsOf(moving.filter((host) => !isAcross(host))), idsOf(moving.filter(isAcross))]
  if (moving.length === 0) return

  // Filled after each successful request, so that the first move can still be undone when the
  // second one fails.
  const undos: Undo[] = []
  try {
    if (within.length > 0) undos.push(undoOf(await invoke('entities.moveToGroup', { ids: within, parentGroupId })))
    if (target && across.length > 0) {
      const input = { ids: across, targetVaultId: target.vaultId, targetGroupId: target.id }
      undos.push(undoById(await invoke('entities.move', input)))
    }
    const title = t('select.moved', { count: moving.length, target: targetName })
    toast({ title, variant: 'success', action: undoAction(undos) })
  } catch (error) {
    const partly = t('select.partiallyMoved', { message: messageOf(error) })
    // Undo is offered only if the failed request left nothing behind. After a partial failure,
    // reportFailure offers a refresh instead, even if the first request succeeded.
    if (undos.length > 0 && !isPartial(error)) toast({ title: partly, variant: 'error', action: undoAction(undos) })
    else reportFailure(error, partly)
  }
}

export function moveToVault(input: MoveCopyInput, count: number, vaultName: string): Promise<boolean> {
  return attempt(async () => {
    const undo = undoById(await invoke('entities.move', input))
    const title = t('select.moved', { count, target: vaultName })
    toast({ title, variant: 'success', action: undoAction([undo]) })
  })
}

export const copyToVault = (input: MoveCopyInput, count: number, target: string): Promise<boolean> =>
  announced(invoke('entities.copy', input), t('select.copied', { count, target }))

/**
 * Does not use attempt, because a partial failure needs a toast of its own. It resolves to false
 * instead of rejecting.
 */
export async function bulkEditHosts(hosts: readonly Host[], edit: BulkHostEdit): Promise<boolean> {
  try {
    const inverse = await invoke('entities.bulkEditHosts', { ids: idsOf(hosts), edit })
    toast({ title: t('bulk.done', { count: hosts.length }), variant: 'success', action: undoAction([undoOf(inverse)]) })
    return true
  } catch (error) {
    reportFailure(error, t('bulk.partial', { message: messageOf(error) }))
    return false
  }
}

export const duplicateHost = (id: string): Promise<boolean> =>
  announced(invoke('entities.duplicate', { id }), t('select.duplicated', { count: 1 }))

export const deleteHosts = (ids: string[]): Promise<boolean> =>
  deleteRecords(ids, t('select.deleted', { count: ids.length }))

/** The group's hosts and subgroups move up one level. */
export const deleteGroup = ({ id, name }: Group): Promise<boolean> => deleteRecords([id], t('folder.deleted', { name }))

export const idsOf = (hosts: readonly Host[]): string[] => hosts.map(({ id }) => id)

/**
 * The request is already running when it gets here. Its reply is dropped, so the toast offers no
 * undo.
 */
function announced(request: Promise<unknown>, title: string): Promise<boolean> {
  return attempt(() => request.then(() => toast({ title, variant: 'success' })))
}

/**
 * Sends nothing until the returned function is called.
 */
const undoOf =
  (op: InverseOp): Undo =>
  () =>
    invoke('entities.undo', { op })

function reportFailure(error: unknown, partialTitle: string): void {
  if (!isPartial(error)) return void toast({ title: messageOf(error), variant: 'error' })
  // Some records may have changed although the request failed, so the lists are loaded again at
  // once. The toast's button can repeat this.
  refreshLists()
  toast({ title: partialTitle, variant: 'error', action: { label: t('select.refresh'), onSelect: refreshLists } })
}

/** Whether some records were changed and could not be restored. */
function isPartial(error: unknown): boolean {
  // The details can have any shape, so they are checked step by step. Only an explicit
  // `rolledBack: false` counts as partial.
  const details = isVelmarchError(error) ? error.details : undefined
  return typeof details === 'object' && details !== null && 'rolledBack' in details && details.rolledBack === false
}
