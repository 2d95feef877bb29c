/*
 * Fills the pane with texts that depend on the number of selected items: for several, their number
 * and a general hint, otherwise a fixed title and a hint for the current tab.
 */
import { useTranslation } from 'react-i18next'
import { EmptyDetail } from './EmptyDetail.tsx'

const HINTS = {
  keys: 'detail.placeholderKeys',
  identities: 'detail.placeholderIdentities',
  certificates: 'detail.placeholderCertificates',
} as const

/** The keychain's detail pane unless exactly one item is selected. */
export function DetailPlaceholder({ tab, count }: { tab: keyof typeof HINTS; count: number }) {
  const { t } = useTranslation('keychain')
  const label = t('detail.placeholderTitle')
  // Both 0 and 1 take the second branch.
  return count > 1 ? (
    <EmptyDetail label={label} title={t('detail.multi', { count })} description={t('detail.multiHint')} />
  ) : (
    <EmptyDetail label={label} title={label} description={t(HINTS[tab])} />
  )
}
