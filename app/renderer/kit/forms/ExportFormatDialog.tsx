import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Select } from '../controls/Select.tsx'
import { Field } from './Field.tsx'
import { FormDialog } from './FormDialog.tsx'
import { useSubmit } from './submit.ts'

export type ExportFormat = 'csv' | 'ndjson'

export interface ExportFormatDialogProps {
  title: string
  description: string
  /** Shows its failure itself. The dialog stays until the caller closes it. */
  onExport: (format: ExportFormat) => Promise<unknown>
  onClose: () => void
}

export function ExportFormatDialog({ title, description, onExport, onClose }: ExportFormatDialogProps) {
  const { t } = useTranslation('recordings')
  const id = useId()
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
      <Field label={t('exportFormat.label')} htmlFor={id} help="export.format">
        <Select
          id={id}
          value={format}
          options={[
            { value: 'csv', label: t('exportFormat.csv') },
            { value: 'ndjson', label: t('exportFormat.ndjson') },
          ]}
          onValueChange={setFormat}
        />
      </Field>
    </FormDialog>
  )
}
