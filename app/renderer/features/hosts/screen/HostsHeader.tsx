/*
 * Draws the toolbar above the host list: search, tag filter, vault, order and layout, next to the
 * menus for adding and for further actions. State shared with the list lives in the screen object,
 * which these controls change with `set`, while order and layout go through `patchHostsView`. The
 * memoized parts take just the values they draw and fetch the screen with `useGetScreen` when an
 * event occurs, so typing a query need not render them again. ActiveFilters gets the whole screen
 * and follows each render.
 */
import { type KeyboardEvent, type Ref, memo, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { matcherOf } from '#core-model/text/search'
import { byName } from '../../../format/collate.ts'
import { labelled } from '../../../format/labelled.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Chip } from '../../../kit/controls/Chip.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { VaultBadge } from '../../../kit/display/VaultBadge.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { ChevronIcon, FilterIcon, MoreIcon, PlusIcon } from '../../../kit/icons.tsx'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { Popover } from '../../../kit/layers/Popover.tsx'
import { ScreenHeader } from '../../../kit/screens/ScreenHeader.tsx'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { useSerialEntry } from '../../../workspace/NewSessionMenu.tsx'
import { entryAt } from '../model/entries.ts'
import { tagCounts } from '../model/tags.ts'
import { manageTags, saveAsHost } from './actions.ts'
import { addMenu, moreMenu } from './menus.ts'
import { QuickConnectBar, type QuickConnectHandle } from './QuickConnectBar.tsx'
import { type Screen, patchHostsView, useGetScreen } from './screen.ts'
import { chooseEntry } from './selecting.ts'

/**
 * Stands for an undefined `vaultId` in the picker, whose options need a string; the change handler
 * turns it back into undefined.
 */
const ALL_VAULTS = 'all'
/**
 * Pairs the stored sort value with its translation key. The literal types from `as const` let both
 * be checked where they are used.
 */
const SORT_NAMES = [
  ['az', 'toolbar.sortAz'],
  ['last-used', 'toolbar.sortLastUsed'],
  ['created', 'toolbar.sortCreated'],
] as const
const VIEWS = ['grid', 'list'] as const

interface HostsHeaderProps {
  screen: Screen
  /**
   * The caller keeps this ref too and passes it to the screen's keyboard handling.
   */
  searchRef: Ref<HTMLInputElement>
  /** Whether there are neither hosts nor groups. */
  isEmpty: boolean
}

/** Everything except the search field is memoized, since typing there already re-renders the list. */
export function HostsHeader({ screen, searchRef, isEmpty }: HostsHeaderProps) {
  const { t } = useTranslation('hosts')
  const { library, tagIds, tagMatch, vaults, vaultId, sort, view } = screen

  // Leads from the search field into the list without the mouse: Arrow Down or Enter chooses the
  // first entry and moves the focus.
  function enterList(event: KeyboardEvent): void {
    const first = entryAt(screen.result, 0)
    // Other keys keep their usual effect, and so do these two while the result has no entry to
    // choose.
    if ((event.key !== 'ArrowDown' && event.key !== 'Enter') || !first) return
    // The key is used up here, so the field must not act on it as well.
    event.preventDefault()
    chooseEntry(screen, first)
    // Focus follows the choice, so that the next key press reaches the list with an entry already
    // chosen.
    document.querySelector<HTMLElement>('[data-hosts-list]')?.focus()
  }

  return (
    <ScreenHeader
      title={t('title')}
      actions={<Actions isEmpty={isEmpty} />}
      toolbar={
        // Without the choice of the vault, nobody would get out of an empty one.
        (!isEmpty || vaults.length > 1) && (
          <>
            <SearchField
              ref={searchRef}
              aria-label={t('toolbar.search')}
              placeholder={t('toolbar.searchPlaceholder')}
              className="max-w-80 flex-1 basis-32"
              value={screen.query}
              onChange={(query) => screen.set({ query })}
              onKeyDown={enterList}
            />
            <HostFilter library={library} tagIds={tagIds} tagMatch={tagMatch} />
            <ViewControls vaults={vaults} vaultId={vaultId} sort={sort} view={view} />
            <ActiveFilters screen={screen} />
          </>
        )
      }
    />
  )
}

/**
 * Its one prop is a boolean, so it renders again just when the list becomes empty or stops being
 * so, or when its own state changes.
 */
const Actions = memo(function Actions({ isEmpty }: { isEmpty: boolean }) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  // Lets an entry of the add menu put the cursor into the quick connect bar, which is a sibling of
  // the menu.
  const quickConnect = useRef<QuickConnectHandle>(null)
  // Tracks whether the add menu is open, which `useSerialEntry` is told. The menu's items come
  // from a function, so they are built from the screen as it is at that time.
  const [isAdding, setAdding] = useState(false)
  const serial = useSerialEntry(isAdding)
  return (
    <>
      <QuickConnectBar
        ref={quickConnect}
        isFirstStep={isEmpty}
        onSaveAsHost={(link, onSaved) => saveAsHost(getScreen(), link, onSaved)}
      />
      <Menu
        align="end"
        onOpenChange={setAdding}
        items={() => addMenu(getScreen(), serial, () => quickConnect.current?.focus())}
        trigger={
          <Button variant="primary">
            <PlusIcon />
            {t('toolbar.add')}
            <ChevronIcon direction="down" className="-mr-1 size-3.5" />
          </Button>
        }
      />
      <Menu
        align="end"
        items={() => moreMenu(getScreen())}
        trigger={
          <IconButton label={t('toolbar.more')}>
            <MoreIcon />
          </IconButton>
        }
      />
    </>
  )
})

/**
 * Choosing a vault also resets `openGroupId` to null, since a group belongs to one vault and the
 * open one may not be in the new choice. The vault picker is left out when there is nothing to
 * choose between. Order and layout do not touch the screen's filters.
 */
const ViewControls = memo(function ViewControls({
  vaults,
  vaultId,
  sort,
  view,
}: Pick<Screen, 'vaults' | 'vaultId' | 'sort' | 'view'>) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  return (
    <div className="ml-auto flex items-center gap-2">
      {vaults.length > 1 && (
        <Select
          aria-label={t('toolbar.vault')}
          className="w-auto max-w-44"
          value={vaultId ?? ALL_VAULTS}
          options={[
            { value: ALL_VAULTS, label: t('toolbar.allVaults') },
            ...vaults.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onValueChange={(id) => getScreen().set({ vaultId: id === ALL_VAULTS ? undefined : id, openGroupId: null })}
        />
      )}
      <Select
        aria-label={t('toolbar.sort')}
        className="w-auto"
        value={sort}
        options={SORT_NAMES.map(([value, name]) => ({ value, label: t('toolbar.sortLabel', { name: t(name) }) }))}
        onValueChange={(hostsSort) => patchHostsView({ hostsSort })}
      />
      <SegmentedControl
        aria-label={t('toolbar.view')}
        value={view}
        options={VIEWS.map((value) => ({ value, label: t(`toolbar.${value}`) }))}
        onChange={(hostsView) => patchHostsView({ hostsView })}
      />
    </div>
  )
})

type FilterProps = Pick<Screen, 'library' | 'tagIds' | 'tagMatch'>

const MATCHES = ['any', 'all'] as const

/**
 * The trigger shows how many tags are chosen, and the popover edits them through the current
 * screen. Choices apply at once; there is no separate step to confirm them.
 */
const HostFilter = memo(function HostFilter(props: FilterProps) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  const [isOpen, setOpen] = useState(false)
  // Kept outside the popover's content, so the text typed here survives closing and reopening it.
  // It narrows the tags on offer, not the hosts.
  const [search, setSearch] = useState('')
  const count = props.tagIds.length

  function manage(): void {
    // Closes the popover before the tag management takes over, so that the two are not open
    // together.
    setOpen(false)
    manageTags(getScreen())
  }

  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      className="flex max-h-(--radix-popper-available-height) w-72 flex-col gap-2 p-2"
      contentProps={{ 'aria-label': t('filter.button') }}
      trigger={
        <Button aria-label={count > 0 ? t('filter.buttonActive', { count }) : undefined}>
          <FilterIcon className="size-3.5 text-muted" />
          {t('filter.button')} {count > 0 && <Badge>{count}</Badge>}
        </Button>
      }
    >
      <div {...helpScope} className="flex items-center gap-1.5 pl-2">
        <h2 className={`${sectionTitleClass} flex-1`}>{t('filter.title')}</h2>
        <InfoTip help="hostFilter.match" label={t('filter.match')} />
        <SegmentedControl
          aria-label={t('filter.match')}
          value={props.tagMatch}
          options={MATCHES.map((value) => ({ value, label: t(`filter.${value}`) }))}
          onChange={(tagMatch) => getScreen().set({ tagMatch })}
        />
      </div>
      {props.library.tags.length > 0 && (
        <SearchField
          autoFocus
          aria-label={t('filter.search')}
          placeholder={t('filter.search')}
          value={search}
          onChange={setSearch}
        />
      )}
      <TagChoices {...props} search={search.trim().toLowerCase()} />
      <div className="-mx-2 flex justify-between border-t px-2 pt-2">
        <Button variant="text" size="sm" onClick={manage}>
          {t('filter.manage')}
        </Button>
        <Button variant="text" size="sm" disabled={count === 0} onClick={() => getScreen().set({ tagIds: [] })}>
          {t('filter.clearAll')}
        </Button>
      </div>
    </Popover>
  )
})

/**
 * Repeats the chosen tags as removable chips, so that they can be seen and dropped without opening
 * the popover. The match mode is named from two tags on, because with one tag "any" and "all" mean
 * the same.
 */
function ActiveFilters({ screen }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  // An id without a tag in the library yields an empty array and so disappears: with ids a and x,
  // where x is unknown, just the chip of a is left.
  const active = screen.tagIds.flatMap((id) => screen.library.tagsById.get(id) ?? [])
  if (active.length === 0) return null
  return (
    <div role="group" aria-label={t('filter.active')} className="flex w-full flex-wrap items-center gap-1.5">
      {active.length > 1 && (
        <span className="text-sm text-muted">{labelled(t('filter.match'), t(`filter.${screen.tagMatch}`))}</span>
      )}
      {active.map(({ id, name }) => (
        <Chip key={id} selected removeLabel={t('filter.remove', { name })} onRemove={() => toggleTag(screen, id)}>
          {name}
        </Chip>
      ))}
      <Button variant="link" size="sm" onClick={() => screen.set({ tagIds: [] })}>
        {t('filter.clearAll')}
      </Button>
    </div>
  )
}

/**
 * Expects `search` already trimmed and in lower case, as HostFilter passes it.
 */
function TagChoices({ library: { hosts, tags }, tagIds, search }: FilterProps & { search: string }) {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  // Counts over the library's hosts rather than the current result, so choosing tags does not
  // change the numbers. Memoized by hosts, so typing in the tag search does not count again.
  const counts = useMemo(() => tagCounts(hosts), [hosts])
  const matches = matcherOf(search)
  // `filter` returns a new array, so sorting in place leaves the library's own order untouched.
  const shown = tags.filter(({ name }) => matches(name)).sort(byName)
  // Having no tags at all and having none that match the search get different texts.
  if (shown.length === 0)
    return <p className="px-2 py-3 text-muted">{t(tags.length === 0 ? 'filter.none' : 'filter.noMatch')}</p>
  return (
    <ul aria-label={t('filter.title')} className="max-h-64 overflow-y-auto">
      {shown.map(({ id, name, vaultId }) => (
        <li key={id}>
          <label className="flex h-control-sm items-center gap-2 rounded-sm px-2 hover:bg-hover">
            <Checkbox
              aria-label={t('filter.tagRow', { name, count: counts.get(id) ?? 0 })}
              checked={tagIds.includes(id)}
              onCheckedChange={() => toggleTag(getScreen(), id)}
            />
            <span className="flex-1 truncate">{name}</span>
            <VaultBadge vaultId={vaultId} />
            <span className="text-sm text-muted tabular-nums">{counts.get(id) ?? 0}</span>
          </label>
        </li>
      ))}
    </ul>
  )
}

/**
 * Adds the tag if it is absent and removes it if present: with a and b chosen, toggling a leaves
 * b, and toggling c gives a, b, c.
 */
function toggleTag(screen: Screen, tagId: string): void {
  // The function form works on the ids current at the time of the change, not on those of the
  // render that drew the checkbox or chip. Both branches build a new array, so the change can be
  // noticed by reference.
  screen.set(({ tagIds }) => ({
    tagIds: tagIds.includes(tagId) ? tagIds.filter((id) => id !== tagId) : [...tagIds, tagId],
  }))
}
