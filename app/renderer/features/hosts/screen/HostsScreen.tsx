import { Suspense, useCallback, useEffect, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { lazyNamed } from '../../../frame/lazy.ts'
import { Notice } from '../../../kit/display/Notice.tsx'
import { MasterDetail } from '../../../kit/screens/MasterDetail.tsx'
import { useNow } from '../../../state/clock.ts'
import { type Intents, useScreenIntent } from '../../../state/intents.ts'
import { Breadcrumb } from '../browser/Breadcrumb.tsx'
import { HostBrowser } from '../browser/HostBrowser.tsx'
import { HostDetail } from '../detail/HostDetail.tsx'
import { followPresence } from '../detail/presence.ts'
import { entryKey } from '../model/entries.ts'
import { hostGroupId } from '../model/groups.ts'
import { HostsHeader } from '../toolbar/HostsHeader.tsx'
import { SelectionBar } from '../toolbar/SelectionBar.tsx'
import { edit, newHost } from './actions.ts'
import { EmptyBody } from './EmptyBody.tsx'
import { useScreenKeys } from './keys.ts'
import { type Screen, ScreenContext, useScreen } from './screen.ts'
import { ScreenDialogs } from './ScreenDialogs.tsx'

const TeamPolicyReader = lazyNamed(() => import('./TeamPolicyReader.tsx'), 'TeamPolicyReader')

export function HostsScreen() {
  const { t } = useTranslation('hosts')
  const screen = useScreen()
  const { library, result, selected, isLoading } = screen
  const now = useNow(60_000)
  const search = useRef<HTMLInputElement>(null)
  const latest = useRef(screen)
  useLayoutEffect(() => {
    latest.current = screen
  })
  const getScreen = useCallback(() => latest.current, [])
  useScreenKeys(getScreen, search)
  useScreenIntent('hosts', (intent) => followIntent(screen, intent))
  useEffect(followPresence, [])

  const isEmpty = isLoading ? screen.error !== null : library.hosts.length + library.groups.length === 0
  return (
    <ScreenContext value={getScreen}>
      <div className="@container/main flex size-full flex-col [--spacing-detail:clamp(19rem,31%,28rem)]">
        <HostsHeader screen={screen} searchRef={search} />
        {/* Fixed height: if a bar pushed the list down, a double click could hit another host. */}
        <div hidden={isEmpty} className="flex h-10 shrink-0 items-center justify-between gap-3 border-b pr-3 pl-2">
          {result.flat ? (
            <p role="status" className="truncate px-2 text-muted">
              {t('browse.results', { count: result.hosts.length })}
            </p>
          ) : (
            <Breadcrumb screen={screen} />
          )}
          {selected.length > 0 && <SelectionBar screen={screen} />}
        </div>
        <LinkFailure screen={screen} />
        <MasterDetail
          list={<HostBrowser screen={screen} now={now} empty={<EmptyBody screen={screen} />} />}
          detail={!isLoading && <HostDetail screen={screen} now={now} />}
          showingDetail={screen.isDetailOpen && selected.length === 1}
          empty={isEmpty}
        />
      </div>
      <ScreenDialogs screen={screen} />
      <Suspense>{screen.vaults.some(({ teamId }) => teamId) && <TeamPolicyReader set={screen.set} />}</Suspense>
    </ScreenContext>
  )
}

/**
 * The link to ssh_config writes after a save has succeeded, and undoes what the file cannot hold. Only this tells why.
 */
function LinkFailure({ screen: { link, result } }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  if (!link?.error || result.currentGroupId !== link.groupId) return null
  return (
    <div className="shrink-0 border-b px-4 py-2">
      <Notice tone="warning" title={t('sshConfig.failedTitle')}>
        {link.error}
      </Notice>
    </div>
  )
}

/** Returns false while the required lists are still loading. */
function followIntent(screen: Screen, intent: Intents['hosts']): boolean {
  if (screen.isLoading || screen.vaults.length === 0) return false
  if (intent.newHost) newHost(screen)
  if (intent.group) screen.set({ query: '', tagIds: [], openGroupId: intent.group })
  const host = screen.library.hosts.find(({ id }) => id === intent.select)
  if (!host) return true
  screen.set({
    query: '',
    tagIds: [],
    openGroupId: hostGroupId(host, screen.library.index),
    selection: { ids: new Set([host.id]), anchor: host.id },
    cursor: entryKey(host),
  })
  if (intent.edit) edit(screen, host)
  return true
}
