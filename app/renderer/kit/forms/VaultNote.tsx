/*
 * Names the vaults that a save or deletion touches. If any of them is shared, a notice lists the
 * shared ones, with a warning tone for a deletion; otherwise badges show the vaults, whatever the
 * use.
 */
import { useTranslation } from 'react-i18next'
import { isSharedVault } from '#core-model/records/approvals'
import { useVaults } from '../../state/entities.ts'
import { HelpText } from '../display/HelpText.tsx'
import { Notice } from '../display/Notice.tsx'
import { VaultBadge } from '../display/VaultBadge.tsx'

interface VaultNoteProps {
  vaultIds: readonly string[]
  use: 'save' | 'delete'
}

/** Tells before a change whom it concerns besides the person, or in which vaults it is. Nothing with only one vault. */
export function VaultNote({ vaultIds, use }: VaultNoteProps) {
  const { t, i18n } = useTranslation()
  const { data: vaults = [] } = useVaults()
  const concerned = vaults.filter(({ id }) => vaultIds.includes(id))
  const shared = concerned.filter(isSharedVault).map(({ name }) => name)
  // The first count is of all vaults, not of the concerned ones: one concerned vault out of two
  // still gets a note. Ids without a loaded vault are ignored.
  if (vaults.length < 2 || concerned.length === 0) return null
  if (shared.length === 0)
    return (
      <div className="flex items-center gap-2">
        <HelpText>{t('vault.label')}</HelpText>
        {concerned.map(({ id }) => (
          <VaultBadge key={id} vaultId={id} always />
        ))}
      </div>
    )
  // Joins the names as the language does, in English "A, B, and C". Concerned vaults that are not
  // shared are left out.
  const names = new Intl.ListFormat(i18n.language).format(shared)
  return use === 'save' ? (
    <Notice>{t('vault.sharedSave', { vaults: names })}</Notice>
  ) : (
    <Notice tone="warning">{t('vault.sharedDelete', { vaults: names })}</Notice>
  )
}
