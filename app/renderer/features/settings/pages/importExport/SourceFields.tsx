/*
 * Renders the inputs for an import source: its format, where the content comes from and, for CSV,
 * the column headings. It keeps no state of its own: the source comes in as a prop, and each input
 * reports just the fields it changes through onChange. The effective mode selects whether the file
 * choice, the text area or the registry hint is shown. Values of hidden inputs stay in the source,
 * and previewRequest later picks those that apply.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../../../kit/controls/SegmentedControl.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Textarea } from '../../../../kit/controls/Textarea.tsx'
import { pickPath } from '../../../../kit/file-dialogs.ts'
import { Field } from '../../../../kit/forms/Field.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { CSV_FIELDS, IMPORT_KINDS, type Source, effectiveMode, offersRegistry } from './source.ts'

interface SourceProps {
  source: Source
  onChange: (some: Partial<Source>) => void
}

export function SourceFields({ source, onChange }: SourceProps) {
  const { t } = useTranslation('settings')
  const id = useId()
  // The stored mode may be "registry" for a format that does not offer it. This then gives "file",
  // and going back to the PuTTY format on Windows brings the registry back, since the stored mode
  // was not changed.
  const mode = effectiveMode(source)
  return (
    <>
      <div className="flex flex-wrap items-end gap-3">
        <Field label={t('importExport.kind')} htmlFor={id} help="import.kind">
          <Select
            id={id}
            className="w-72"
            options={IMPORT_KINDS}
            value={source.kind}
            onValueChange={(kind) => onChange({ kind })}
          />
        </Field>
        <div className="flex items-center gap-1.5" {...helpScope}>
          <SegmentedControl<Source['mode']>
            aria-label={t('importExport.kind')}
            value={mode}
            options={[
              { value: 'file', label: t('importExport.fromFile') },
              { value: 'paste', label: t('importExport.pasteText') },
              ...(offersRegistry(source)
                ? [{ value: 'registry', label: t('importExport.fromRegistry') } as const]
                : []),
            ]}
            onChange={(chosen) => onChange({ mode: chosen })}
          />
          <InfoTip help="import.content" label={t('importExport.pasteText')} />
        </div>
      </div>
      {mode === 'registry' && <p className="text-sm text-muted">{t('importExport.registryHint')}</p>}
      {mode === 'file' && <FileChoice source={source} onChange={onChange} />}
      {mode === 'paste' && (
        <Textarea
          rows={6}
          wrap="off"
          aria-label={t('importExport.pasteText')}
          placeholder={t('importExport.pastePlaceholder')}
          className="font-mono text-sm/5"
          value={source.content}
          onChange={({ target }) => onChange({ content: target.value })}
        />
      )}
      {source.kind === 'csv' && <CsvColumns source={source} onChange={onChange} />}
    </>
  )
}

function FileChoice({ source: { kind, path }, onChange }: SourceProps) {
  const { t } = useTranslation('settings')

  // Both buttons write the same path, so a folder chosen later replaces the file, and the reverse.
  function chooser(title: string, options?: { directory: true }) {
    // For ssh_config the dialog is asked to start in "ssh"; other formats pass no start.
    const start = kind === 'ssh_config' ? { startIn: 'ssh' as const } : {}
    // Without a result onChange is not called, and the path chosen earlier stays.
    const choose = () =>
      void pickPath({ title, ...start, ...options }).then((chosen) => chosen && onChange({ path: chosen }))
    return <Button onClick={choose}>{title}</Button>
  }

  // Only for SecureCRT can the source also be a folder, hence the second button.
  return (
    <div className="flex flex-wrap items-center gap-2">
      {chooser(t('importExport.chooseFile'))}
      {kind === 'securecrt' && chooser(t('importExport.chooseFolder'), { directory: true })}
      {path ? (
        <span className="min-w-0 font-mono text-sm wrap-anywhere select-text">{path}</span>
      ) : (
        <span className="text-muted">{t('importExport.noFileChosen')}</span>
      )}
    </div>
  )
}

/**
 * An empty heading is left out of the request, so a person fills in only the columns that need a
 * mapping. Each change passes a copy of all headings, because the new object takes the place of
 * the old one and would otherwise lose the other columns.
 */
function CsvColumns({ source: { headings }, onChange }: SourceProps) {
  const { t } = useTranslation('settings')
  return (
    <div className="flex flex-col gap-2">
      <p className="text-sm text-muted">{t('importExport.mappingHint')}</p>
      <div className="grid grid-cols-3 gap-3">
        {CSV_FIELDS.map((field) => (
          <TextField
            key={field}
            label={field}
            placeholder={field}
            help="import.csvColumn"
            value={headings[field] ?? ''}
            onValueChange={(heading) => onChange({ headings: { ...headings, [field]: heading } })}
          />
        ))}
      </div>
    </div>
  )
}
