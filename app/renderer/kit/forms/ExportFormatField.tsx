/*
 * A labelled select for the format of an export, controlled entirely by its caller through `value`
 * and `onValueChange`.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { Select } from '../controls/Select.tsx'
import { Field } from './Field.tsx'

export type ExportFormat = 'csv' | 'ndjson'

interface ExportFormatFieldProps {
  value: ExportFormat
  onValueChange: (format: ExportFormat) => void
}

export function ExportFormatField(props: ExportFormatFieldProps) {
  const { t } = useTranslation('recordings')
  // Links the label to the select; generated, so that two such fields on a page do not clash.
  const id = useId()
  return (
    <Field label={t('exportFormat.label')} htmlFor={id} help="export.format">
      <Select
        id={id}
        options={[
          { value: 'csv', label: t('exportFormat.csv') },
          { value: 'ndjson', label: t('exportFormat.ndjson') },
        ]}
        {...props}
      />
    </Field>
  )
}
