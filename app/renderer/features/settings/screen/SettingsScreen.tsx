import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../../commands/accelerators.ts'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { screenTitleClass } from '../../../kit/styles.ts'
import { loadSettings, useSettings } from '../../../state/settings.ts'
import { useUiStore } from '../../../state/ui.ts'
import { type CategoryId, DEFAULT_CATEGORY, isCategoryId } from '../categories.ts'
import { PageArea } from './PageArea.tsx'
import { type SearchHit, searchSettings } from './search.ts'
import { CategoryList, SearchResults } from './SideLists.tsx'

const ASK_AGAIN_MS = 2000

export function SettingsScreen() {
  const { t } = useTranslation()
  const [jump, setJump] = useState<{ key: string }>()
  const category = useChosenCategory()
  const isStored = useStoredSettings()
  if (!isStored) return <EmptyState title={t('app.loading')} />

  function choose(id: CategoryId, key?: string) {
    useUiStore.getState().setSettingsCategory(id)
    setJump(key ? { key } : undefined)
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
  const hits = searchSettings(t, query)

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
    <div ref={column} className="flex w-[clamp(14rem,26%,19rem)] shrink-0 flex-col border-r">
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
      {query ? (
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
