/*
 * Draws the two lists that alternate in the side column: the categories, each with a line that
 * sums up its state, and the hits of a search. Both are built from the same entry buttons, report
 * the choice to their caller and let the arrow keys move the focus from button to button.
 */
import type { KeyboardEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../../kit/cn.ts'
import { useVaults } from '../../../state/entities.ts'
import { useLockState } from '../../../state/lock.ts'
import { useAccountStatus, useAppInfo } from '../../../state/queries.ts'
import { useSettings } from '../../../state/settings.ts'
import { useSyncState } from '../../../state/sync.ts'
import { CATEGORIES, type CategoryId, CATEGORY_IDS } from '../categories.ts'
import type { SearchHit } from './search.ts'
import { summaries } from './summaries.ts'

/**
 * `min-h-0` lets the list become smaller than its content, so that it scrolls by itself while the
 * title and search field stay in place.
 */
const listClass = 'flex min-h-0 flex-1 flex-col gap-0.5 overflow-y-auto pr-1 pb-2 pl-2'

export function CategoryList({ chosen, onChoose }: { chosen: CategoryId; onChoose: (id: CategoryId) => void }) {
  const { t } = useTranslation('settings')
  // The list does not wait for its data: until the answers arrive, the app lock counts as off, the
  // version is an ellipsis and the number of logging vaults is 0.
  const lines = summaries(t, {
    settings: useSettings(({ settings }) => settings),
    account: useAccountStatus().data,
    sync: useSyncState(),
    hasAppLock: useLockState(({ status }) => status?.hasPin === true),
    version: useAppInfo().data?.version ?? '…',
    loggingVaults: useVaults().data?.filter(({ loggingEnabled }) => loggingEnabled).length ?? 0,
  })
  return (
    <nav aria-label={t('sectionsNav')} className={listClass} onKeyDown={moveFocus}>
      {CATEGORY_IDS.map((id) => (
        <Entry
          key={id}
          category={id}
          title={t(`categories.${id}`)}
          detail={lines[id]}
          isCurrent={id === chosen}
          onSelect={() => onChoose(id)}
        />
      ))}
    </nav>
  )
}

export function SearchResults(props: { query: string; hits: SearchHit[]; onChoose: (hit: SearchHit) => void }) {
  const { query, hits, onChoose } = props
  const { t } = useTranslation('settings')
  // The status role lets a screen reader announce that nothing was found, while the focus stays in
  // the search field.
  if (hits.length === 0)
    return (
      <p role="status" className="px-4 py-6 text-center wrap-anywhere text-muted">
        {t('search.none', { query })}
      </p>
    )
  // A hit without a key stands for a whole category. It takes its React key from the category and
  // has no second line, which would only repeat the title.
  return (
    <ul aria-label={t('search.results')} className={listClass} onKeyDown={moveFocus}>
      {hits.map((hit) => (
        <li key={hit.key ?? `category ${hit.category}`}>
          <Entry
            category={hit.category}
            title={hit.label}
            detail={hit.key && t('search.in', { category: hit.categoryTitle })}
            onSelect={() => onChoose(hit)}
          />
        </li>
      ))}
    </ul>
  )
}

interface EntryProps {
  category: CategoryId
  title: string
  /**
   * Without a text, the second line is left out.
   */
  detail: string | undefined
  /**
   * Search hits leave this out, so none of them is marked as the current page.
   */
  isCurrent?: boolean
  onSelect: () => void
}

function Entry({ category, title, detail, isCurrent = false, onSelect }: EntryProps) {
  const Icon = CATEGORIES[category].icon
  return (
    <button
      type="button"
      aria-current={isCurrent ? 'page' : undefined}
      className={cn(
        'flex min-h-row w-full shrink-0 items-center gap-2 rounded-md py-1 pr-1 pl-2 text-left -outline-offset-2',
        isCurrent ? 'bg-primary-surface' : 'hover:bg-hover',
      )}
      onClick={onSelect}
    >
      <Icon className={isCurrent ? 'text-primary' : 'text-muted'} />
      <span className="flex min-w-0 flex-col">
        <span className={cn('line-clamp-2 wrap-anywhere', isCurrent && 'font-semibold')}>{title}</span>
        {detail && (
          <span title={detail} className="line-clamp-2 text-sm wrap-anywhere text-muted">
            {detail}
          </span>
        )}
      </span>
    </button>
  )
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  // Any other key gives undefined and keeps its usual effect.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  // Collected at each key press, so the order is that of the buttons shown at this moment.
  const buttons = [...event.currentTarget.querySelectorAll('button')]
  // The focus stops at both ends: up from the first button looks at index -1, which holds nothing,
  // and does not wrap around.
  buttons[buttons.findIndex((button) => button === event.target) + step]?.focus()
}
