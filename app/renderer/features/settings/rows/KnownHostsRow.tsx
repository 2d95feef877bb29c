/*
 * A row without a value of its own, which leads from the settings to the known hosts screen.
 */
import { useTranslation } from 'react-i18next'
import { navigateTo } from '../../../frame/navigation.ts'
import { NavRow } from '../../../kit/forms/NavRow.tsx'

export function KnownHostsRow() {
  const { t } = useTranslation('settings')
  return (
    <NavRow
      label={t('links.knownHosts')}
      description={t('links.knownHostsHint')}
      onSelect={() => navigateTo('knownhosts')}
    />
  )
}
