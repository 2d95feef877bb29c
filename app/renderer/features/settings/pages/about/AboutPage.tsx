/*
 * Renders the about section as one component that swaps between a main list, a privacy page and
 * three documents, without a router. A single state object holds the current view and the one
 * before it; each page gets callbacks that change this state. The previous view exists so that the
 * main list can put the focus back on the row the user came from. Document texts are loaded on
 * demand through a query, parsed into blocks and drawn block by block.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { copyText } from '../../../../kit/clipboard.ts'
import { cn } from '../../../../kit/cn.ts'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../../kit/forms/InfoRow.tsx'
import { NavRow } from '../../../../kit/forms/NavRow.tsx'
import { attempt } from '../../../../kit/layers/toast.ts'
import { PageFrame, type PageFrameProps } from '../../../../kit/screens/PageFrame.tsx'
import { detailTitleClass, sectionTitleClass } from '../../../../kit/styles.ts'
import { useAccountStatus, useAppInfo } from '../../../../state/queries.ts'
import { useSettings } from '../../../../state/settings.ts'
import { Row } from '../../rows.tsx'
import type { DocumentId, LicenseGroup } from './documents.ts'
import { type Block, parseMarkdownLite } from './markdown-lite.ts'
import { PRIVACY_FEATURES, privacyState } from './privacy-features.ts'

/**
 * Apart from 'main' and 'privacy', each view shows a document. 'privacyDoc' is the one whose name
 * differs from its document id, 'privacy', because 'privacy' is already the page that links to it.
 */
type View = 'main' | 'privacy' | 'privacyDoc' | 'notices' | 'osIcons'

export function AboutPage() {
  const { t } = useTranslation('settings')
  // Both values sit in one state so that they change together. Opening the notices gives view
  // 'notices' and from 'main'; going back gives view 'main' and from 'notices', which focuses the
  // notices row.
  const [{ view, from }, setPlace] = useState<{ view: View; from?: View }>({ view: 'main' })
  const show = (next: View) => setPlace({ view: next, from: view })
  // Shared by the pages that are one step below the main list. The privacy document is two steps
  // down, so it gets its own back target instead.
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
    // Only 'notices' and 'osIcons' reach this branch, and both are document ids as well as text
    // keys under 'about'. A new view that is neither needs its own case, or the type check fails
    // here.
    default:
      return <DocumentPage document={view} title={t(`about.${view}`)} {...toMain} />
  }
}

function MainView({ from, show }: { from: View | undefined; show: (view: View) => void }) {
  const { t } = useTranslation('settings')
  const { data: info } = useAppInfo()

  // Builds the props that the rows share from one name, so each name needs both a label and a text
  // ending in 'Hint'. On the first opening from is undefined and no row takes the focus. The last
  // two names are actions rather than views, so they can never equal from.
  const row = (name: 'privacy' | 'notices' | 'osIcons' | 'openLogFolder' | 'copyDiagnostics') => ({
    label: t(`about.${name}`),
    description: t(`about.${name}Hint`),
    autoFocus: name === from,
  })

  // Runs inside attempt, so a failure of either step is left to reject here. The text is copied
  // only after the diagnostics have arrived.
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

/**
 * The rest props are the back button's handler and label, passed on to the frame unchanged. The
 * state of each feature is worked out on every render from the settings and the account status, so
 * the list follows changes to either.
 */
function PrivacyPage({ onOpenDoc, ...back }: { onBack: () => void; backLabel: string; onOpenDoc: () => void }) {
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
          // The account may still be undefined here, as its query can be loading. The server
          // address is handed to every text, and texts without that placeholder ignore it. Any
          // kind other than 'on' is drawn muted.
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

const TEXT_CLASS = 'font-mono text-xs/4.5 whitespace-pre-wrap'

/**
 * The document prop hides the browser's global of the same name inside this component. The other
 * props go to the frame, whose children are supplied here.
 */
function DocumentPage({ document, ...frame }: { document: DocumentId } & Omit<PageFrameProps, 'children'>) {
  const { t, i18n } = useTranslation('settings')
  // The key does not contain the document id, because the one module holds all documents. The
  // first document opened loads it, and the others then find it in the cache.
  const { data, error, refetch } = useQuery({
    queryKey: ['settings', 'documents'],
    // The dynamic import keeps the large licence texts out of the code that loads with the page.
    // The 'static' stale time fits a module that cannot change while the window is open, so it is
    // not fetched again.
    queryFn: () => import('./documents.ts'),
    staleTime: 'static',
  })
  return (
    <PageFrame {...frame}>
      <Group>
        <div className="flex flex-col gap-3 p-4 wrap-anywhere select-text">
          {i18n.language !== 'en' && <p className="text-muted">{t('about.documentInEnglish')}</p>}
          {data ? (
            <article lang="en" className="flex flex-col gap-3">
              {parseMarkdownLite(data.DOCUMENTS[document]).map((block, index) => (
                <BlockView key={index} block={block} />
              ))}
              {document === 'notices' && data.LICENSE_GROUPS.map((group) => <Licenses key={group.title} {...group} />)}
            </article>
          ) : error ? (
            <LoadFailure error={error} onRetry={refetch} />
          ) : (
            <p role="status" className="text-muted">
              {t('about.documentLoading')}
            </p>
          )}
        </div>
      </Group>
    </PageFrame>
  )
}

/**
 * Block texts are already plain strings, so they are rendered as text and never as HTML. A new
 * kind of block needs a case here, as without one nothing is returned for it.
 */
function BlockView({ block }: { block: Block }) {
  switch (block.kind) {
    case 'heading':
      // Level 1 becomes an h2 and every deeper level an h3, so levels 2 to 6 look the same.
      return block.level === 1 ? (
        <h2 className={detailTitleClass}>{block.text}</h2>
      ) : (
        <h3 className={`${sectionTitleClass} mt-2`}>{block.text}</h3>
      )
    case 'paragraph':
      return <p>{block.text}</p>
    case 'bullet':
      return <p className="pl-3 -indent-3">• {block.text}</p>
    case 'code':
      return <pre className={TEXT_CLASS}>{block.text}</pre>
    case 'row':
      return (
        <div className="-mb-1 rounded-md border px-3 py-2">
          <p className="font-medium">{block.title}</p>
          {block.fields.map(({ label, value }, index) => (
            <p key={index} className="text-sm text-muted">
              {label}: {value}
            </p>
          ))}
        </div>
      )
  }
}

/**
 * Package names are joined with line breaks, which the pre-line style keeps, giving one name per
 * line. The title serves as the React key in the caller, so two groups should not share one.
 */
function Licenses({ title, packages, text }: LicenseGroup) {
  return (
    // The documents fill hundreds of pages, so only the visible part is laid out.
    <section className="mt-2 flex flex-col gap-3 border-t pt-4 [contain-intrinsic-size:auto_50rem] [content-visibility:auto]">
      <h3 className={sectionTitleClass}>{title}</h3>
      <p className="text-sm whitespace-pre-line text-muted">{packages.join('\n')}</p>
      <pre className={TEXT_CLASS}>{text}</pre>
    </section>
  )
}
