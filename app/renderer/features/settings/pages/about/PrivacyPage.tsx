/*
 * Lists the features that can send data, each with its present state, and links to the full
 * privacy document. Settings and account status are read through hooks and handed to privacyState
 * for each feature, which returns a kind for the styling and a key for the text. Navigation stays
 * with the caller, which passes in the back props and the handler that opens the document.
 */
import { useTranslation } from 'react-i18next'
import { cn } from '../../../../kit/cn.ts'
import { Group } from '../../../../kit/forms/Group.tsx'
import { NavRow } from '../../../../kit/forms/NavRow.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { useAccountStatus } from '../../../../state/queries.ts'
import { useSettings } from '../../../../state/settings.ts'
import { Row } from '../../rows/Row.tsx'
import { PRIVACY_FEATURES, privacyState } from './privacy-features.ts'

export function PrivacyPage({ onOpenDoc, ...back }: { onBack: () => void; backLabel: string; onOpenDoc: () => void }) {
  const { t } = useTranslation('settings')
  const { settings } = useSettings()
  const { data: account } = useAccountStatus()
  return (
    <PageFrame title={t('privacy.title')} {...back}>
      <p className="text-muted">{t('privacy.intro')}</p>
      <Group>
        <Row label={t('privacy.noTelemetry')} description={t('privacy.noTelemetryBody')} />
      </Group>
      <Group title={t('privacy.featuresTitle')}>
        {PRIVACY_FEATURES.map((id) => {
          // Until the account status has loaded, account is undefined and the server name falls
          // back to an empty string. The kind only decides the colour: 'on' keeps the normal one,
          // the rest are muted.
          const { kind, textKey } = privacyState(id, settings, account)
          return (
            <Row key={id} label={t(`privacy.features.${id}.title`)} description={t(`privacy.features.${id}.body`)}>
              <span className={cn('w-32 text-right text-sm wrap-anywhere', kind !== 'on' && 'text-muted')}>
                {t(textKey, { server: account?.serverUrl ?? '' })}
              </span>
            </Row>
          )
        })}
      </Group>
      <Group title={t('privacy.verifyTitle')}>
        <Row label={t('privacy.verifyTraffic')} description={t('privacy.verifyTrafficBody')} />
        <NavRow label={t('privacy.doc')} description={t('privacy.docHint')} onSelect={onOpenDoc} />
      </Group>
    </PageFrame>
  )
}
