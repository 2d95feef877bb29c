/*
 * Asks for an export format and a target path, then has the activity written there through the
 * bridge. The dialog hands the format to save, which closes the dialog after a successful export
 * and leaves it open otherwise, so the person can try again.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { pickSavePath } from '../../../../kit/file-dialogs.ts'
import { ExportFormatDialog } from '../../../../kit/forms/ExportFormatDialog.tsx'
import type { ExportFormat } from '../../../../kit/forms/ExportFormatField.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { notifyError } from '../../../../workspace/notices.ts'

export function ActivityExport({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('settings')

  async function save(format: ExportFormat) {
    // The file name carries the first ten characters of the ISO string, which are the UTC day and
    // can differ from the local one around midnight. The format doubles as the extension and the
    // filter.
    const path = await pickSavePath({
      title: t('activity.saveTitle'),
      defaultPath: `velmarch-activity-${new Date().toISOString().slice(0, 10)}.${format}`,
      filters: [{ name: format.toUpperCase(), extensions: [format] }],
    })
    // No path was picked, so the format dialog stays open and nothing is exported.
    if (path === undefined) return
    try {
      const { rows } = await invoke('activity.export', { format, path })
      onClose()
      toast({ title: t('activity.done', { count: rows }), description: path, variant: 'success' })
    } catch (error) {
      notifyError(error, t('activity.failed'))
    }
  }

  return (
    <ExportFormatDialog
      title={t('activity.dialogTitle')}
      description={t('activity.dialogDescription')}
      onExport={save}
      onClose={onClose}
    />
  )
}
