import { useTranslation } from 'react-i18next'
import { EmptyState } from '../display/EmptyState.tsx'

const HINTS = {
  keys: 'detail.placeholderKeys',
  identities: 'detail.placeholderIdentities',
  certificates: 'detail.placeholderCertificates',
} as const

/** The keychain's detail pane while no single item is chosen. */
export function DetailPlaceholder({ tab, count }: { tab: keyof typeof HINTS; count: number }) {
  const { t } = useTranslation('keychain')
  return (
    <aside aria-label={t('detail.placeholderTitle')} className="flex flex-1 flex-col">
      {count > 1 ? (
        <EmptyState title={t('detail.multi', { count })} description={t('detail.multiHint')} />
      ) : (
        <EmptyState title={t('detail.placeholderTitle')} description={t(HINTS[tab])} />
      )}
    </aside>
  )
}
