/*
 * Edits a config's environment variables as rows of name and value. The draft holds a flag for the
 * override beside the rows, and the flag decides whether the table or the button that starts an
 * override is shown. Each edit passes a new array of rows up to the draft through change.
 */
import { Fragment } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { IconButton } from '../../../../kit/controls/IconButton.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { CloseIcon, PlusIcon } from '../../../../kit/icons.tsx'
import { useConfigEdit, useConfigField } from './context.ts'
import type { EnvRow } from './draft.ts'

/**
 * The flag and not the number of rows marks an override, so deleting the last row leaves an own,
 * empty set. Clearing the override resets the flag and the rows together; otherwise the old rows
 * would reappear with the next override.
 */
export function EnvField() {
  const { t } = useTranslation('hosts')
  const { draft, change } = useConfigEdit()
  const { frame } = useConfigField('env')
  return (
    <Field
      {...frame}
      hint={t('editor.envAcceptEnvHint')}
      onClearOverride={draft.envOverride ? () => change({ envOverride: false, envRows: [] }) : undefined}
    >
      {draft.envOverride ? (
        <Variables rows={draft.envRows} onChange={(envRows) => change({ envRows })} />
      ) : (
        <Button size="sm" className="self-start" onClick={() => change({ envOverride: true })}>
          {t('editor.addOverride')}
        </Button>
      )}
    </Field>
  )
}

/**
 * Rows are addressed by index, because a name can be empty or repeated during typing. with,
 * toSpliced and the spread copy the array, so the draft's current rows are never changed in place.
 */
function Variables({ rows, onChange }: { rows: readonly EnvRow[]; onChange: (rows: readonly EnvRow[]) => void }) {
  const { t } = useTranslation(['hosts', 'common'])
  // Stays a function that returns an element. As a component created in each render, it would be
  // remounted at every keystroke and lose the focus.
  const input = (row: EnvRow, index: number, member: keyof EnvRow) => (
    <Input
      aria-label={t(member === 'name' ? 'editor.envName' : 'editor.envValue')}
      className="font-mono"
      spellCheck={false}
      // Only a newly added row is empty.
      autoFocus={member === 'name' && row.name === ''}
      value={row[member]}
      onChange={({ target }) => onChange(rows.with(index, { ...row, [member]: target.value }))}
    />
  )
  return (
    <>
      {rows.length === 0 ? (
        <HelpText>{t('editor.envNone')}</HelpText>
      ) : (
        <div className="grid grid-cols-[2fr_3fr_auto] items-center gap-1.5">
          <span className="text-sm text-muted">{t('editor.envNameHeading')}</span>
          <span className="col-span-2 text-sm text-muted">{t('editor.envValueHeading')}</span>
          {rows.map((row, index) => (
            <Fragment key={index}>
              {input(row, index, 'name')}
              {input(row, index, 'value')}
              <IconButton
                size="sm"
                label={t('common:actions.delete')}
                onClick={() => onChange(rows.toSpliced(index, 1))}
              >
                <CloseIcon />
              </IconButton>
            </Fragment>
          ))}
        </div>
      )}
      <Button size="sm" className="self-start" onClick={() => onChange([...rows, { name: '', value: '' }])}>
        <PlusIcon />
        {t('common:actions.add')}
      </Button>
    </>
  )
}
