/*
 * Builds the top of the hosts screen: the search field, the filters, the view controls, and the
 * buttons that add or connect. Search, filters and vault are written to the screen state, whereas
 * sort order and grid or list go through `patchHostsView`. The header takes the current screen as
 * a prop, but its memoized parts get single fields or nothing and fetch the screen through
 * `getScreen` when an event needs it. From the search field, the down arrow leads into the list of
 * results.
 */
import { type KeyboardEvent, type Ref, memo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { ChevronIcon, MoreIcon, PlusIcon } from '../../../kit/icons.tsx'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { ScreenHeader } from '../../../kit/screens/ScreenHeader.tsx'
import { useSerialEntry } from '../../../workspace/NewSessionMenu.tsx'
import { entryAt } from '../model/entries.ts'
import { newHost } from '../screen/actions.ts'
import { addMenu, moreMenu } from '../screen/menus.ts'
import { type Screen, useGetScreen } from '../screen/screen.ts'
import { chooseEntry } from '../screen/selecting.ts'
import { patchHostsView } from '../screen/view-settings.ts'
import { ActiveFilters, HostFilter } from './HostFilter.tsx'
import { QuickConnectBar, type QuickConnectHandle } from './QuickConnectBar.tsx'

/**
 * Stands for "no vault chosen" in the select, where the screen itself holds `undefined`. It is
 * translated both ways in `ViewControls`.
 */
const ALL_VAULTS = 'all'
/**
 * Pairs of the stored sort value and the key of its label. `as const` keeps the values as literal
 * types, so the select's options and `hostsSort` are checked against them.
 */
const SORT_NAMES = [
  ['az', 'toolbar.sortAz'],
  ['last-used', 'toolbar.sortLastUsed'],
  ['created', 'toolbar.sortCreated'],
] as const
const VIEWS = ['grid', 'list'] as const

/** Everything except the search field is memoized, since typing there already re-renders the list. */
export function HostsHeader({ screen, searchRef }: { screen: Screen; searchRef: Ref<HTMLInputElement> }) {
  const { t } = useTranslation('hosts')
  // Taken apart here so that the memoized children can be given just the fields they use. Passing
  // `screen` itself would make them render on each keystroke in the search.
  const { library, tagIds, tagMatch, vaults, vaultId, sort, view } = screen

  // Moves from the search field into the list: the down arrow chooses the first result and gives
  // the list focus. With other keys, or with no result, the event is left alone and the field
  // behaves as usual.
  function enterList(event: KeyboardEvent): void {
    const first = entryAt(screen.result, 0)
    if (event.key !== 'ArrowDown' || !first) return
    // Without this the browser would also carry out its own action for the arrow key, such as
    // moving the caret in the field.
    event.preventDefault()
    chooseEntry(screen, first)
    // The list is not a child of the header, so it is found by its data attribute. The element
    // that carries `data-hosts-list` has to be focusable, and if there is none, nothing happens.
    document.querySelector<HTMLElement>('[data-hosts-list]')?.focus()
  }

  return (
    <ScreenHeader
      title={t('title')}
      actions={<Actions />}
      toolbar={
        <>
          <SearchField
            ref={searchRef}
            aria-label={t('toolbar.search')}
            placeholder={t('toolbar.searchPlaceholder')}
            className="max-w-96 flex-1 basis-32"
            value={screen.query}
            onChange={(query) => screen.set({ query })}
            onKeyDown={enterList}
          />
          <HostFilter library={library} tagIds={tagIds} tagMatch={tagMatch} />
          <ViewControls vaults={vaults} vaultId={vaultId} sort={sort} view={view} />
          <ActiveFilters screen={screen} />
        </>
      }
    />
  )
}

/**
 * Has no props, so a render of the header never reaches it; only its own state and hooks do. This
 * is why both menus build their items in a function that asks for the screen at that time.
 */
const Actions = memo(function Actions() {
  const { t } = useTranslation('hosts')
  const getScreen = useGetScreen()
  // Lets an entry of the add menu move focus to the quick connect bar beside it. The optional call
  // covers the time when the bar is not mounted.
  const quickConnect = useRef<QuickConnectHandle>(null)
  // Follows the add menu's open state for `useSerialEntry`, whose result is then handed to
  // `addMenu`.
  const [isAdding, setAdding] = useState(false)
  const serial = useSerialEntry(isAdding)
  return (
    <>
      <QuickConnectBar ref={quickConnect} onSaveAsHost={(prefill) => newHost(getScreen(), prefill)} />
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
 * The vault select appears only if there are at least two vaults to choose between. Changing the
 * vault also resets `openGroupId`, because the group that was open may not belong to the vault now
 * shown. Sort and view have no such effect on the screen state.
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
