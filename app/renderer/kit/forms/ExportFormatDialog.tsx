import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type ExportFormat, ExportFormatField } from './ExportFormatField.tsx'
import { FormDialog } from './FormDialog.tsx'
import { useSubmit } from './submit.ts'

export interface ExportFormatDialogProps {
  title: string
  description: string
  /** Must show its own errors. The caller closes the dialog. */
  onExport: (format: ExportFormat) => Promise<unknown>
  onClose: () => void
}

export function ExportFormatDialog({ title, description, onExport, onClose }: ExportFormatDialogProps) {
  const { t } = useTranslation('recordings')
  const [format, setFormat] = useState<ExportFormat>('csv')
  const { submit, isBusy } = useSubmit(true, () => onExport(format))
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={title}
      description={description}
      submitLabel={t('exportFormat.save')}
      busy={isBusy}
      onSubmit={submit}
    >
      <ExportFormatField value={format} onValueChange={setFormat} />
    </FormDialog>
  )
}
