import { useTranslation } from 'react-i18next'
import { EmptyDetail } from './EmptyDetail.tsx'

const HINTS = {
  keys: 'detail.placeholderKeys',
  identities: 'detail.placeholderIdentities',
  certificates: 'detail.placeholderCertificates',
} as const

/** The keychain's detail pane while no single item is chosen. */
export function DetailPlaceholder({ tab, count }: { tab: keyof typeof HINTS; count: number }) {
  const { t } = useTranslation('keychain')
  return count > 1 ? (
    <EmptyDetail title={t('detail.multi', { count })} description={t('detail.multiHint')} />
  ) : (
    <EmptyDetail title={t('detail.placeholderTitle')} description={t(HINTS[tab])} />
  )
}
