import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { type ToastInput, attempt, toast, withBusyToast } from '../kit/layers/toast.ts'

export type Undo = () => Promise<unknown>

/**
 * Deletes records, and offers to undo it. Returns whether they were deleted; an error has been shown already. `alsoUndo`
 * brings back what is deleted along with them.
 */
export function deleteRecords(ids: readonly string[], title: string, alsoUndo?: Undo): Promise<boolean> {
  return attempt(async () => {
    const undoId = await invoke('entities.delete', { ids: [...ids] })
    const undos = undoId ? [undoById(undoId), ...(alsoUndo ? [alsoUndo] : [])] : []
    toast({ title, variant: 'success', action: undoId ? undoAction(undos) : undefined })
  })
}

export const undoById =
  (undoId: string): Undo =>
  () =>
    invoke('entities.undoById', { undoId })

export function undoAction(undos: readonly Undo[]): ToastInput['action'] {
  const undo = async () => {
    await withBusyToast(i18n.t('common:app.loading'), () => Promise.all(undos.map((each) => each())))
    toast({ title: i18n.t('common:actions.undone') })
  }
  return { label: i18n.t('common:actions.undo'), onSelect: () => void attempt(undo) }
}
