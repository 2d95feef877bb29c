/*
 * Exports a team's audit log to a file that the user picks. The draft holds the format, an
 * optional date range and a comma-separated list of event types; submitting asks for a save path
 * first and then hands everything to the main process. A bad range disables the submit, and a
 * finished export shows the path and closes the dialog.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { type ExportFormat, ExportFormatField } from '../../../kit/forms/ExportFormatField.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { exportRange } from '../teams/dates.ts'
import { fileNameOf } from '../teams/file-name.ts'

export function AuditExportDialog({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation('account')
  const { values, bind } = useDraft({ format: 'csv' as ExportFormat, from: '', to: '', types: '' })
  const { format } = values
  const range = exportRange(values.from, values.to)
  // A range with one open end is accepted, since the comparison needs both bounds. Equal bounds
  // count as bad.
  const isBadRange = range.from !== undefined && range.to !== undefined && range.from >= range.to
  const { submit, isBusy, error } = useSubmit(!isBadRange, async () => {
    // The first ten characters of the ISO string are year, month and day in UTC, so around
    // midnight the file name can differ from the local date.
    const today = new Date().toISOString().slice(0, 10)
    const path = await pickSavePath({
      title: t('auditExport.saveTitle'),
      defaultPath: `${fileNameOf(team.name)}-audit-${today}.${format}`,
      filters: [{ name: format.toUpperCase(), extensions: [format] }],
    })
    // Dismissing the save dialog ends the export without a message and keeps this dialog open with
    // its draft.
    if (!path) return
    // Blank parts turn into an empty array, which flatMap drops: "a, ,b " becomes ["a", "b"].
    const types = values.types.split(',').flatMap((type) => type.trim() || [])
    // With no types the key is left out altogether, because spreading false adds nothing.
    await invoke('teams.audit.export', { teamId: team.id, format, ...range, ...(types.length > 0 && { types }), path })
    toast({ title: t('auditExport.done'), description: path, variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('auditExport.title', { name: team.name })}
      description={t('auditExport.description')}
      submitLabel={t('auditExport.save')}
      submitDisabled={isBadRange}
      busy={isBusy}
      error={error}
      onSubmit={submit}
    >
      <ExportFormatField {...bind('format')} />
      <FieldRow>
        <TextField type="date" label={t('auditExport.from')} help="audit.from" {...bind('from')} />
        <TextField type="date" label={t('auditExport.to')} help="audit.to" {...bind('to')} />
      </FieldRow>
      {isBadRange && <ErrorText small>{t('auditExport.badRange')}</ErrorText>}
      <TextField
        label={t('auditExport.types')}
        help="audit.types"
        placeholder={t('auditExport.typesPlaceholder')}
        {...bind('types')}
      />
    </FormDialog>
  )
}
