/*
 * Shows the account area: a main page that depends on the account status, or one sub-page over it.
 * `AccountScreen` stays mounted around this and replaces it with a notice once sync reports that
 * the device was revoked. `AccountPages` holds what the sub-pages share and gives them callbacks
 * to move between pages, while signing in, signing out and leaving the notice refresh the account
 * status.
 */
import { type ComponentType, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { on } from '../../bridge.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../kit/display/LoadFailure.tsx'
import { ListSkeleton } from '../../kit/screens/ListSkeleton.tsx'
import { PageFrame } from '../../kit/screens/PageFrame.tsx'
import { useScreenIntent } from '../../state/intents.ts'
import { refreshAccountStatus, useAccountStatus } from '../../state/queries.ts'
import { DevicesPage } from './devices/DevicesPage.tsx'
import { KeyDirectorySection } from './security/KeyDirectorySection.tsx'
import { RecoveryKitSection } from './security/RecoveryKitSection.tsx'
import { SecurityPage } from './security/SecurityPage.tsx'
import { SignedInPage } from './signed-in/SignedInPage.tsx'
import { SignedOutPage } from './signed-out/SignedOutPage.tsx'
import { isSubPageId, SUB_PAGE_TITLES, type SubPageId, type SubPageProps } from './sub-page.ts'
import { TeamsSection } from './teams/TeamsSection.tsx'
import { VaultsSection } from './teams/vaults/VaultsSection.tsx'

/**
 * Typed as a full record, so a new sub-page id doesn't compile until it has a component here. They
 * all receive the same props.
 */
const SUB_PAGES: Record<SubPageId, ComponentType<SubPageProps>> = {
  devices: DevicesPage,
  security: SecurityPage,
  recovery: RecoveryKitSection,
  teams: TeamsSection,
  vaults: VaultsSection,
  keys: KeyDirectorySection,
}

/** The height of a row with a line of explanation. */
const ROW_HEIGHT = 52

export function AccountScreen() {
  const { t } = useTranslation('account')
  const { data: status } = useAccountStatus()
  // Once set, it stays until the person continues; later sync states don't clear it.
  // `AccountPages` is unmounted meanwhile and starts afresh on its main page.
  const [isRevoked, setRevoked] = useState(false)
  useEffect(() => on('sync.state', (state) => state.error === 'DEVICE_REVOKED' && setRevoked(true)), [])
  // Another window may sign in or out: the pages that are open here belong to one account.
  if (!isRevoked) return <AccountPages key={status?.user?.id} />
  return (
    <PageFrame title={t('title')}>
      <RevokedNotice
        onContinue={() => {
          setRevoked(false)
          refreshAccountStatus()
        }}
      />
    </PageFrame>
  )
}

function AccountPages() {
  const { t } = useTranslation('account')
  const { data: status, error, refetch } = useAccountStatus()
  // `open` is the sub-page on show, `from` the one just left by the back button. Each update
  // replaces the whole object, so the two are never set together.
  const [{ open, from }, setPlace] = useState<{ open?: SubPageId; from?: SubPageId }>({})
  // Kept here because it must outlast the page where the password was changed. It is set only if
  // there was a kit.
  const [isKitInvalidated, setKitInvalidated] = useState(false)
  const [teamId, setTeamId] = useState<string>()
  const isSignedIn = status?.mode === 'account'
  // When the account is signed out, the main page shows even if `open` still names a sub-page.
  const SubPage = isSignedIn && open ? SUB_PAGES[open] : undefined
  const show = (id: SubPageId) => setPlace({ open: id })

  useScreenIntent('account', ({ sub }) => {
    // Until the status is known, it can't be decided whether a sub-page may open, so the intent is
    // declined.
    if (!status) return false
    if (sub === undefined) setPlace({})
    else if (isSignedIn && isSubPageId(sub)) show(sub)
    return true
  })

  // Called as a function, not rendered as a component: a component defined in here would be a new
  // type on each render and lose its state. A known status comes before an error, so a failed
  // refresh doesn't replace a page that can still be shown.
  function mainPage() {
    if (isSignedIn) return <SignedInPage status={status} from={from} onOpen={show} onLoggedOut={refreshAccountStatus} />
    if (status) return <SignedOutPage last={status.last} onConnected={refreshAccountStatus} />
    return error ? <LoadFailure error={error} onRetry={refetch} /> : <ListSkeleton rowHeight={ROW_HEIGHT} />
  }

  if (!SubPage || !open) return <PageFrame title={t('title')}>{mainPage()}</PageFrame>
  return (
    <PageFrame
      // Begins at its top, however far the page before was scrolled.
      key={open}
      title={t(SUB_PAGE_TITLES[open])}
      onBack={() => setPlace({ from: open })}
      backLabel={t('title')}
    >
      <SubPage
        onOpen={show}
        isKitInvalidated={isKitInvalidated}
        onPasswordChanged={(hadKit) => hadKit && setKitInvalidated(true)}
        teamId={teamId}
        onOpenTeam={(id) => {
          // Stored here, since the teams page gets its team through `teamId` when it opens.
          setTeamId(id)
          show('teams')
        }}
      />
    </PageFrame>
  )
}

/** Shown when this device was signed out from another one. */
function RevokedNotice({ onContinue }: { onContinue: () => void }) {
  const { t } = useTranslation('account')
  return (
    <EmptyState
      title={t('revoked.title')}
      description={t('revoked.body')}
      action={
        <Button variant="primary" onClick={onContinue}>
          {t('revoked.continue')}
        </Button>
      }
    />
  )
}
