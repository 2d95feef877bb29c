import { isVelmarchError, messageOf } from '#core-model/errors'
import { i18n } from '../i18n/i18n.ts'
import { toast } from '../kit/layers/toast.ts'

export function notifyError(error: unknown, title: string = i18n.t('terminal:errors.generic')): void {
  toast({ title, description: messageOf(error), variant: 'error' })
}

/** For actions that may add a pane to a full tab. */
export function notifyPaneLimit(error: unknown, title?: string): void {
  if (isVelmarchError(error, 'PANE_LIMIT')) notifyError(i18n.t('terminal:limit.body'), i18n.t('terminal:limit.title'))
  else notifyError(error, title)
}
