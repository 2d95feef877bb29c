/*
 * Asks for an export format in a small form dialog and hands the choice to the caller on submit.
 */
import { useTranslation } from 'react-i18next'
import { type ExportFormat, ExportFormatField } from './ExportFormatField.tsx'
import { useForm } from './form-state.ts'
import { FormDialog } from './FormDialog.tsx'

export interface ExportFormatDialogProps {
  title: string
  description: string
  /** Must show its own errors. The caller closes the dialog. */
  onExport: (format: ExportFormat) => Promise<unknown>
  onClose: () => void
}

/**
 * Open for as long as it is mounted, so the caller closes it by no longer rendering it, both after
 * `onClose` and after a finished export.
 */
export function ExportFormatDialog({ title, description, onExport, onClose }: ExportFormatDialogProps) {
  const { t } = useTranslation('recordings')
  // The cast keeps the value typed as either format; csv is preselected.
  const form = useForm({ values: { format: 'csv' as ExportFormat }, submit: ({ format }) => onExport(format) })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={title}
      description={description}
      submitLabel={t('exportFormat.save')}
      {...form.dialog}
    >
      <ExportFormatField {...form.bind('format')} />
    </FormDialog>
  )
}
