/*
 * Shows one text field for each variable that a script contains and works out the values to start
 * with. Both parse the same script, so the names of the fields match the keys of the defaults. The
 * component keeps no values itself: the caller has to pass what `onChange` delivers back in as
 * `values`, or an edit does not show.
 */
import { useTranslation } from 'react-i18next'
import { parseVariables } from '#core-model/snippets/snippet-template'
import { TextField } from '../../kit/forms/TextField.tsx'
import { helpScope } from '../../kit/help/help-scope.ts'
import { InfoTip } from '../../kit/help/InfoTip.tsx'
import { sectionTitleClass } from '../../kit/styles.ts'
import type { SnippetValues } from './sending.ts'

export interface VariableFieldsProps {
  script: string
  values: SnippetValues
  /**
   * Gets the whole record, not just the edited field: with a = 1 and b = 2, changing b to 3
   * delivers a = 1, b = 3.
   */
  onChange: (values: SnippetValues) => void
}

/** The initial values of the fields. */
export const defaultValues = (script: string): SnippetValues =>
  Object.fromEntries(parseVariables(script).map((variable) => [variable.name, variable.default ?? '']))

/** A field for each variable of a script. */
export function VariableFields({ script, values, onChange }: VariableFieldsProps) {
  const { t } = useTranslation('terminal')
  return (
    <div role="group" aria-label={t('snippets.variables')} className="flex flex-col gap-3">
      <div {...helpScope} className="flex items-center gap-1">
        <span className={sectionTitleClass}>{t('snippets.variables')}</span>
        <InfoTip help="snippet.variable" label={t('snippets.variables')} />
      </div>
      {parseVariables(script).map(({ name }, at) => (
        <TextField
          key={name}
          autoFocus={at === 0}
          label={name}
          spellCheck={false}
          className="font-mono"
          value={values[name] ?? ''}
          onValueChange={(value) => onChange({ ...values, [name]: value })}
        />
      ))}
    </div>
  )
}
