/*
 * Shows the page of one category and supplies its rows through contexts with the save functions
 * and jump key, the messages of failed saves, and the notices of team policies. These live above
 * the page and so outlast a change of category. The page itself is loaded on demand, and a jump
 * waits until it is there.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import { Boundary } from '../../../frame/Boundary.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { SettingErrorsProvider, SettingLocksProvider } from '../../../kit/forms/RowError.tsx'
import { type CategoryId, loadPage } from '../categories.ts'
import { SettingsPageContext } from '../context.ts'
import { highlightRow } from './jump.ts'
import { useSettingLocks } from './locks.tsx'
import { useSaving } from './saving.ts'

interface PageAreaProps {
  category: CategoryId
  /** A new object for each chosen search hit, so that choosing the same one again highlights it again. */
  jump: { key: string } | undefined
}

export function PageArea({ category, jump }: PageAreaProps) {
  const { saver, errors } = useSaving()
  const locks = useSettingLocks()
  // `saver` stays the same object, so the context changes only with a new jump.
  const context = useMemo(() => ({ ...saver, jumpKey: jump?.key }), [saver, jump])
  // The category as the boundary's key gives each page a fresh start after another one has failed.
  return (
    <SettingsPageContext value={context}>
      <SettingErrorsProvider value={errors}>
        <SettingLocksProvider value={locks}>
          <Boundary
            key={category}
            name="settings"
            whenFailed={(error, retry) => <LoadFailure error={error} onRetry={retry} />}
          >
            <CategoryPage category={category} jump={jump} />
          </Boundary>
        </SettingLocksProvider>
      </SettingErrorsProvider>
    </SettingsPageContext>
  )
}

function CategoryPage({ category, jump }: PageAreaProps) {
  // Not React's `lazy()`: after a fallback it delays a page by 300 ms, and it cannot retry.
  const {
    data: Page,
    error,
    refetch,
  } = useQuery({
    queryKey: ['settings', 'page', category],
    // A loaded page is kept and not fetched again, so returning to it needs no wait.
    queryFn: () => loadPage(category),
    staleTime: 'static',
    gcTime: Infinity,
  })
  // The row exists only once the page has rendered. The returned function serves as the clean-up,
  // which ends one highlight before the next begins.
  useEffect(() => Page && jump && highlightRow(jump.key), [Page, jump])
  if (Page) return <Page />
  return error && <LoadFailure error={error} onRetry={refetch} />
}
