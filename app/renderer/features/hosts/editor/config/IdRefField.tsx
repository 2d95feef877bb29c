/*
 * Lets the user pick an identity, a key or a startup snippet by id, or choose one of the unset
 * options. The records of the editor's vault become sorted options, and the choice is written
 * through set from useConfigField.
 */
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { byLabel } from '../../../../format/collate.ts'
import { Combobox } from '../../../../kit/controls/Combobox.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { useConfigEdit, useConfigField } from './context.ts'
import { INHERIT, NONE } from './fields.ts'
import { formatValue } from './hints.ts'

/**
 * The key selects both the config field and the collection of records that is offered.
 */
interface IdRefFieldProps {
  fieldKey: 'identityId' | 'keyId' | 'startupSnippetId'
  /** A note below the picker. */
  children?: ReactNode
}

/** A reference to another record of the editor's vault. */
export function IdRefField({ fieldKey, children }: IdRefFieldProps) {
  const { t } = useTranslation('hosts')
  const { records } = useConfigEdit()
  const { vaultId, identities, keys, snippets } = records
  const { id, own, set, unset, frame } = useConfigField(fieldKey)

  // Snippets have a name where the other records have a label, so they are mapped to the common
  // shape first. Macros are left out, so a reference to one that is already set counts as foreign
  // below and keeps its own option.
  const candidates = useMemo(() => {
    const rows =
      fieldKey === 'startupSnippetId'
        ? [...snippets.values()].filter(({ kind }) => kind !== 'macro').map((row) => ({ ...row, label: row.name }))
        : [...(fieldKey === 'keyId' ? keys : identities).values()]
    return rows
      .filter((row) => row.vaultId === vaultId)
      .map((row) => ({ value: row.id, label: row.label }))
      .sort(byLabel)
  }, [fieldKey, vaultId, identities, keys, snippets])
  // Shows the current value even if its record was deleted or is in another vault.
  const isForeign = own && !candidates.some(({ value }) => value === own)

  // INHERIT and NONE stand in for undefined and null inside the picker, and the change handler
  // maps them back. Both directions must stay in step, or a marker would be stored as a record id.
  return (
    <Field {...frame}>
      <Combobox
        id={id}
        value={own === undefined ? INHERIT : (own ?? NONE)}
        onValueChange={(value) => set(value === INHERIT ? undefined : value === NONE ? null : value)}
        options={[
          ...unset,
          ...(isForeign ? [{ value: own, label: formatValue(t, fieldKey, own, records) }] : []),
          ...candidates,
        ]}
      />
      {children}
    </Field>
  )
}
