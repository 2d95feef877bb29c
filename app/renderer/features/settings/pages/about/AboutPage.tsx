import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { copyText } from '../../../../kit/clipboard.ts'
import { Group } from '../../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../../kit/forms/InfoRow.tsx'
import { NavRow } from '../../../../kit/forms/NavRow.tsx'
import { attempt } from '../../../../kit/layers/toast.ts'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { useAppInfo } from '../../../../state/queries.ts'
import { DocumentPage } from './DocumentPage.tsx'
import { PrivacyPage } from './PrivacyPage.tsx'

type View = 'main' | 'privacy' | 'privacyDoc' | 'notices' | 'osIcons'

export function AboutPage() {
  const { t } = useTranslation('settings')
  const [{ view, from }, setPlace] = useState<{ view: View; from?: View }>({ view: 'main' })
  const show = (next: View) => setPlace({ view: next, from: view })
  const toMain = { onBack: () => show('main'), backLabel: t('categories.about') }
  switch (view) {
    case 'main':
      return <MainView from={from} show={show} />
    case 'privacy':
      return <PrivacyPage {...toMain} onOpenDoc={() => show('privacyDoc')} />
    case 'privacyDoc':
      return (
        <DocumentPage
          document="privacy"
          title={t('about.privacy')}
          onBack={() => show('privacy')}
          backLabel={t('privacy.title')}
        />
      )
    default:
      return <DocumentPage document={view} title={t(`about.${view}`)} {...toMain} />
  }
}

function MainView({ from, show }: { from: View | undefined; show: (view: View) => void }) {
  const { t } = useTranslation('settings')
  const { data: info } = useAppInfo()

  const row = (name: 'privacy' | 'notices' | 'osIcons' | 'openLogFolder' | 'copyDiagnostics') => ({
    label: t(`about.${name}`),
    description: t(`about.${name}Hint`),
    autoFocus: name === from,
  })

  async function copyDiagnostics() {
    const { text } = await invoke('diagnostics.get')
    await copyText(text, t('about.diagnosticsCopied'))
  }

  return (
    <PageFrame title={t('categories.about')}>
      <Group>
        <InfoRow label={t('about.versionLabel')} value={info?.version ?? '…'} />
        <InfoRow label={t('about.platform')} value={info?.platform ?? '…'} />
        <InfoRow label={t('about.core')} value={info?.coreVersion ?? t('about.coreNotStarted')} />
        <InfoRow label={t('about.license')} value={t('about.licenseValue')} />
      </Group>
      <Group>
        <NavRow {...row('privacy')} onSelect={() => show('privacy')} />
        <NavRow {...row('notices')} onSelect={() => show('notices')} />
      </Group>
      <Group title={t('about.trademarks')} description={t('about.trademarkNotice')}>
        <NavRow {...row('osIcons')} onSelect={() => show('osIcons')} />
      </Group>
      <Group title={t('about.troubleshooting')}>
        <NavRow {...row('openLogFolder')} onSelect={() => void attempt(() => invoke('log.openFolder'))} />
        <NavRow {...row('copyDiagnostics')} onSelect={() => void attempt(copyDiagnostics)} />
      </Group>
    </PageFrame>
  )
}
