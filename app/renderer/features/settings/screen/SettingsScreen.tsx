import { useQuery } from '@tanstack/react-query'
import {
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import type { PolicyLockView } from '#core-model/policy/policy-catalogue'
import { invoke, platform } from '../../../bridge.ts'
import { isComposing } from '../../../commands/accelerators.ts'
import { Boundary } from '../../../frame/Boundary.tsx'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { PolicyLock } from '../../../kit/forms/PolicyLock.tsx'
import { SettingErrorsProvider, SettingLocksProvider } from '../../../kit/forms/RowError.tsx'
import { useSettingsHelp } from '../../../kit/help/field-help.ts'
import { usesKeyboard } from '../../../kit/layers/keyboard.ts'
import { focusTitle, pageTitle } from '../../../kit/screens/screen-focus.ts'
import { screenTitleClass } from '../../../kit/styles.ts'
import { requestIntent, useScreenIntent } from '../../../state/intents.ts'
import { loadSettings, useSettings } from '../../../state/settings.ts'
import { useUiStore } from '../../../state/ui.ts'
import { CATEGORIES, type CategoryId, DEFAULT_CATEGORY, isCategoryId } from '../categories.ts'
import { SettingsPageContext, useSaving } from '../context.ts'
import { type SearchHit, settingsSearch } from './search.ts'
import { CategoryList, SearchResults } from './SideLists.tsx'

const ASK_AGAIN_MS = 2000

export function SettingsScreen() {
  const { t } = useTranslation()
  const [jump, setJump] = useState<Jump>()
  const category = useChosenCategory()
  const isStored = useStoredSettings()
  useScreenIntent('settings', (wanted) => (isStored ? setJump(wanted) : false))
  if (!isStored) return <EmptyState title={t('app.loading')} />

  function choose(id: CategoryId, key?: string) {
    useUiStore.getState().setSettingsCategory(id)
    // Leaves the sub-page that may be open.
    if (id === 'account') requestIntent('account', {})
    // The page is many categories away from its button.
    setJump(key || usesKeyboard() ? { key } : undefined)
  }

  return (
    <div className="flex size-full">
      <SideColumn category={category} onChoose={choose} />
      <div className="min-w-0 flex-1">
        <PageArea category={category} jump={jump} />
      </div>
    </div>
  )
}

function SideColumn({
  category,
  onChoose,
}: {
  category: CategoryId
  onChoose: (id: CategoryId, key?: string) => void
}) {
  const { t } = useTranslation('settings')
  const [typed, setTyped] = useState('')
  const column = useRef<HTMLDivElement>(null)
  const query = typed.trim()
  const isSearching = query !== ''
  const helpOf = useSettingsHelp(isSearching)
  const search = useMemo(() => isSearching && settingsSearch(t, platform(), helpOf), [isSearching, t, helpOf])
  const hits = search ? search(query).items : []

  function chooseHit(hit: SearchHit) {
    setTyped('')
    // The button of the search hit disappears. If no row takes the focus, it returns to the search field.
    column.current?.querySelector('input')?.focus()
    onChoose(hit.category, hit.key)
  }

  function onSearchKey(event: KeyboardEvent) {
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'Enter' && hits[0]) chooseHit(hits[0])
    else if (event.key === 'ArrowDown') column.current?.querySelector<HTMLElement>(':is(nav, ul) button')?.focus()
    else return
    event.preventDefault()
  }

  return (
    <div ref={column} className="flex w-[clamp(15rem,26%,19rem)] shrink-0 flex-col border-r">
      <div className="flex flex-col gap-2 px-2 py-2">
        <h1 className={`${screenTitleClass} flex min-h-10 items-center px-2`}>{t('title')}</h1>
        <SearchField
          value={typed}
          onChange={setTyped}
          onKeyDown={onSearchKey}
          placeholder={t('search.placeholder')}
          aria-label={t('search.label')}
        />
      </div>
      {isSearching ? (
        <SearchResults query={query} hits={hits} onChoose={chooseHit} />
      ) : (
        <CategoryList chosen={category} onChoose={onChoose} />
      )}
    </div>
  )
}

function useChosenCategory(): CategoryId {
  const wanted = useUiStore(({ settingsSection }) => settingsSection)
  useLayoutEffect(() => {
    useUiStore.setState({ settingsSection: null, ...(isCategoryId(wanted) && { settingsCategory: wanted }) })
  }, [wanted])
  return useUiStore(({ settingsCategory }) => (isCategoryId(settingsCategory) ? settingsCategory : DEFAULT_CATEGORY))
}

/** No page is shown with default values: saving a changed list would replace the stored one. */
function useStoredSettings(): boolean {
  const isStored = useSettings((store) => store.isStored)
  useEffect(() => {
    if (isStored) return undefined
    void loadSettings()
    const timer = setInterval(() => void loadSettings(), ASK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [isStored])
  return isStored
}

/** Where the keyboard goes: to a setting, or else to the title of the page. */
interface Jump {
  key: string | undefined
}

interface PageAreaProps {
  category: CategoryId
  /** A new object for each choice, so that choosing the same search hit again highlights it again. */
  jump: Jump | undefined
}

function PageArea({ category, jump }: PageAreaProps) {
  const { saver, errors } = useSaving()
  const locks = useSettingLocks()
  const context = useMemo(() => ({ ...saver, jumpKey: jump?.key }), [saver, jump])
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
    queryFn: () => CATEGORIES[category].load(),
    staleTime: 'static',
    gcTime: Infinity,
  })
  useEffect(() => (Page && jump ? enterPage(jump) : undefined), [Page, jump])
  if (Page) return <Page />
  return error && <LoadFailure error={error} onRetry={refetch} />
}

/** Below "teams", so that it is refreshed with all other team data. */
const POLICY_LOCKS_KEY = ['teams', 'policy', 'locks'] as const

/**
 * Returns the notices of the teams that control a setting. These only inform: the main process applies the policies.
 */
function useSettingLocks(): (settingKey: string) => ReactNode {
  const { data } = useQuery({ queryKey: POLICY_LOCKS_KEY, queryFn: () => invoke('policy.locks') })
  return useCallback(
    (settingKey) => {
      const locks = data?.filter(({ setting }) => setting === settingKey) ?? []
      return locks.length > 0 && <SettingLocks locks={locks} />
    },
    [data],
  )
}

function SettingLocks({ locks }: { locks: PolicyLockView[] }) {
  return (
    <div className="flex flex-col gap-1">
      {locks.map((lock) => (
        <PolicyLock
          key={`${lock.teamId} ${lock.key}`}
          item={{ ...lock, teamName: lock.teamName ?? '', stricterUntil: lock.pendingUntil }}
        />
      ))}
    </div>
  )
}

function enterPage({ key }: Jump): (() => void) | undefined {
  if (key) return highlightRow(key)
  focusTitle(pageTitle())
  return undefined
}

const JUMP_RING_MS = 1600
const RING_CLASSES = ['outline-2', '-outline-offset-2', 'outline-primary', 'rounded-lg']
/** A group of swatches passes the focus on to the chosen one. */
const CONTROL = '[role=radiogroup], :is(input, textarea, button, select):not([data-help], [tabindex="-1"], :disabled)'

/**
 * Scrolls to a setting's row, focuses its control and highlights it. Returns the function that ends the highlight
 * early.
 */
function highlightRow(settingKey: string): (() => void) | undefined {
  const row = document.getElementById(`setting-${settingKey}`)
  if (!row) return undefined
  row.scrollIntoView({ block: 'center' })
  const control = row.matches(CONTROL) ? row : row.querySelector<HTMLElement>(CONTROL)
  control?.focus({ preventScroll: true })

  const added = RING_CLASSES.filter((name) => !row.classList.contains(name))
  row.classList.add(...added)
  const timer = setTimeout(end, JUMP_RING_MS)
  function end(): void {
    clearTimeout(timer)
    row?.classList.remove(...added)
  }
  return end
}
