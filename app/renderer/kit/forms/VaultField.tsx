import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { useVaults } from '../../state/entities.ts'
import { Select } from '../controls/Select.tsx'
import { Field } from './Field.tsx'
import { VaultNote } from './VaultNote.tsx'

interface VaultFieldProps {
  value: string | undefined
  onValueChange: (vaultId: string) => void
}

/** Chooses the vault for a new item. Nothing while there is only one that the person can write to. */
export function VaultField({ value, onValueChange }: VaultFieldProps) {
  const { t } = useTranslation()
  const id = useId()
  const writable = useVaults().data?.filter(({ permission }) => permission !== 'view') ?? []
  if (writable.length < 2 || value === undefined) return null
  return (
    <>
      <Field label={t('vault.label')} htmlFor={id} help="key.vault">
        <Select
          id={id}
          value={value}
          options={writable.map((vault) => ({ value: vault.id, label: vault.name }))}
          onValueChange={onValueChange}
        />
      </Field>
      <VaultNote vaultIds={[value]} use="save" />
    </>
  )
}
