import { messageOf } from '#core-model/errors'
import { toast } from '../../kit/layers/toast.ts'

/** Raises a toast for a failed save, which the form then shows as well. */
export function announceFailure(title: string): (error: unknown) => never {
  return (error) => {
    toast({ title, description: messageOf(error), variant: 'error' })
    throw error
  }
}
