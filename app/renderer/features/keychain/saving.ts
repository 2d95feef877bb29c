import { messageOf } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { toast } from '../../kit/layers/toast.ts'

/** What every record begins with. */
export function newItem(vaultId: string) {
  const now = Date.now()
  return { id: newId(), vaultId, createdAt: now, updatedAt: now }
}

/** Raises a toast for a failed save, which the form then shows as well. */
export function announceFailure(title: string): (error: unknown) => never {
  return (error) => {
    toast({ title, description: messageOf(error), variant: 'error' })
    throw error
  }
}
