/*
 * Shows a failure as an error toast, with the caller's title, the error's text as description and
 * an optional action.
 */
import { errorLine } from '../../format/error-detail.ts'
import { shownName } from '#core-model/text/shown-name'
import { type ToastInput, toast } from '../../kit/layers/toast.ts'

export function reportFailure(title: string, error: unknown, action?: ToastInput['action']): void {
  toast({ title, description: shownName(errorLine(error)), variant: 'error', action })
}
