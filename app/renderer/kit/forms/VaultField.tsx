/*
 * Offers the vaults that the person can edit, and adds a hint if the chosen one is shared. The
 * choice itself is held by the caller.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { isSharedVault } from '#core-model/records/approvals'
import { isEditable } from '#core-model/records/rights'
import { useVaults } from '../../state/entities.ts'
import { Select } from '../controls/Select.tsx'
import { Field } from './Field.tsx'

interface VaultFieldProps {
  value: string | undefined
  onValueChange: (vaultId: string) => void
}

/** Chooses the vault for a new item. Nothing while there is only one that the person can write to. */
export function VaultField({ value, onValueChange }: VaultFieldProps) {
  const { t } = useTranslation()
  const id = useId()
  // Empty until the vaults have loaded, so the field stays hidden until then.
  const writable = useVaults().data?.filter(isEditable) ?? []
  const chosen = writable.find((vault) => vault.id === value)
  // A value that is undefined or names a vault without write access hides the field too, even with
  // several writable vaults. No other vault is picked instead, so the caller has to provide a
  // valid first value.
  if (writable.length < 2 || !chosen) return null
  const hint = isSharedVault(chosen) && t('vault.sharedSave', { vaults: chosen.name })
  return (
    <Field label={t('vault.label')} htmlFor={id} help="key.vault" hint={hint}>
      <Select
        id={id}
        value={value}
        options={writable.map((vault) => ({ value: vault.id, label: vault.name }))}
        onValueChange={onValueChange}
      />
    </Field>
  )
}
