import { messageOf } from '#core-model/errors'
import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { currentSettings } from '../state/settings.ts'
import { toast } from './layers/toast.ts'

/** Returns whether the text was copied. An error has been shown already; a success only if there is a title for it. */
export async function copyText(text: string, copiedTitle?: string): Promise<boolean> {
  const isCopied = await copy(() => navigator.clipboard.writeText(text))
  if (isCopied && copiedTitle) toast({ title: copiedTitle })
  return isCopied
}

/** Copies through the main process, which keeps the text out of clipboard histories and clears it later. */
export async function copySecret(text: string, copiedTitle: string): Promise<boolean> {
  if (!(await copy(() => invoke('clipboard.writeSecret', { text })))) return false
  const seconds = currentSettings()['security.clipboardClearSec']
  toast({ title: copiedTitle, description: seconds > 0 ? i18n.t('clipboard.clearsIn', { seconds }) : undefined })
  return true
}

async function copy(write: () => Promise<unknown>): Promise<boolean> {
  try {
    await write()
    return true
  } catch (error) {
    toast({ title: i18n.t('clipboard.failed'), description: messageOf(error), variant: 'error' })
    return false
  }
}
