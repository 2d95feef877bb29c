import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { importWithToast } from '../../../workspace/imports.ts'
import { notifyError } from '../../../workspace/notices.ts'

const t = i18n.getFixedT(null, 'hosts')

/** Syncs a group with its provider now. Shows the result as a toast, and returns that of a success. */
export async function syncCloudGroup(groupId: string): Promise<string | undefined> {
  try {
    const done = await importWithToast(t('cloud.syncing'), (importId) =>
      invoke('cloud.group.sync', { importId, groupId }),
    )
    if (!done) return undefined
    const { added, removed } = done
    const description = t('cloud.syncSummary', { added: added.length, removed: removed.length })
    toast({ variant: 'success', title: t('cloud.syncDone'), description })
    return description
  } catch (error) {
    notifyError(error, t('cloud.syncFailed'))
    return undefined
  }
}
