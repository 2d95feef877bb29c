/*
 * Offers the groups of one vault plus a top-level entry. The combobox works with string values, so
 * null is exchanged for TOP_LEVEL on the way in and back again on the way out.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { groupOptions, indexGroups } from '../model/groups.ts'
import { TOP_LEVEL } from '../organize/target-groups.ts'
import type { EditorRecords } from './config/records.ts'

interface GroupPickerProps {
  id: string
  records: EditorRecords
  /** Null is the top level. */
  value: string | null
  onValueChange: (groupId: string | null) => void
  /** Left out of the choices, except the current value. */
  hiddenIds: readonly (string | undefined)[]
  disabled?: boolean
}

export function GroupPicker({
  records: { groups, vaultId },
  value,
  onValueChange,
  hiddenIds,
  ...picker
}: GroupPickerProps) {
  const { t } = useTranslation('hosts')
  const all = useMemo(() => {
    // Filtering comes before indexing, so the options and the index are built from the same
    // groups.
    const ofVault = [...groups.values()].filter((group) => group.vaultId === vaultId)
    return groupOptions(ofVault, indexGroups(ofVault))
  }, [groups, vaultId])
  // The current value survives the hiding: with value "a" and hidden ids "a" and "b", only "b" is
  // dropped, so the field can still show its choice.
  return (
    <Combobox
      {...picker}
      value={value ?? TOP_LEVEL}
      onValueChange={(chosen) => onValueChange(chosen === TOP_LEVEL ? null : chosen)}
      options={[
        { value: TOP_LEVEL, label: t('editor.noGroup') },
        ...all.filter((option) => option.value === value || !hiddenIds.includes(option.value)),
      ]}
    />
  )
}
