/*
 * Shows the command palette, a search dialog whose rows open hosts, tabs, settings and more.
 * `openPalette` stores the mode and first query and then sets the open flag in the UI store;
 * `PaletteOverlay` follows that flag and mounts the dialog unless the app is blocked.
 * `PaletteSearch` holds the query, the highlight and the hosts picked in new-tab mode, and hands
 * the chosen entry to `closeThen`. That closes the dialog and restores the focus before the entry
 * runs, and opens the palette again if the entry reports that nothing was opened.
 */
import { Dialog } from 'radix-ui'
import { type KeyboardEvent, useEffect, useEffectEvent, useId, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { isComposing } from '../../commands/accelerators.ts'
import { registerAction } from '../../commands/actions.ts'
import { Kbd } from '../../commands/Kbd.tsx'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { getTabRenderer, registerOverlay, useRegistered } from '../../frame/registry.ts'
import { cn } from '../../kit/cn.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { optionId, useHighlight } from '../../kit/controls/highlight.ts'
import { SearchResult } from '../../kit/controls/SearchResult.tsx'
import {
  ChevronIcon,
  FolderIcon,
  HostsIcon,
  PlugIcon,
  SearchIcon,
  SessionsIcon,
  SettingsIcon,
  SnippetsIcon,
  SplitIcon,
} from '../../kit/icons.tsx'
import { CodeText } from '../../kit/display/CodeText.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { isEscapeTaken } from '../../kit/layers/escape.ts'
import { noteFocus } from '../../kit/layers/focus.ts'
import { holdKeys } from '../../kit/layers/hold-keys.ts'
import { VirtualList, type VirtualListHandle } from '../../kit/screens/VirtualList.tsx'
import { useIsAppBlocked } from '../../state/lock.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { useUiStore } from '../../state/ui.ts'
import { UI_SCALE_ROOT_PX, useUiScale } from '../../theme/scale.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'
import { openHosts } from '../../workspace/open-hosts.ts'
import { ListsAhead, type PaletteMode, modifierName, usePaletteEntries } from './entries.ts'
import type { EntryList, PaletteEntry } from './ranking.ts'

/**
 * Height of a row in rem, multiplied by the root font size of the current UI scale: at 16 px it
 * gives an estimate of 32 px.
 */
const ROW_REM = 2

const GROUPS = {
  quick: { heading: 'groups.quick', Icon: PlugIcon },
  host: { heading: 'groups.hosts', Icon: HostsIcon },
  folder: { heading: 'groups.folders', Icon: FolderIcon },
  tab: { heading: 'groups.tabs', Icon: SessionsIcon },
  snippet: { heading: 'groups.snippets', Icon: SnippetsIcon },
  workspace: { heading: 'groups.workspaces', Icon: SplitIcon },
  action: { heading: 'groups.actions', Icon: ChevronIcon },
  setting: { heading: 'groups.settings', Icon: SettingsIcon },
} as const

/** What the palette opens with. */
const usePaletteStart = create<{ mode: PaletteMode; query: string }>(() => ({ mode: 'all', query: '' }))

/**
 * The returned function undoes both registrations.
 */
export function registerPaletteFeature(): () => void {
  return stopAll(
    registerOverlay({ id: 'palette', order: 1000, component: PaletteOverlay }),
    registerAction('palette.open', () => openPalette()),
  )
}

function openPalette(mode: PaletteMode = 'all', query = ''): void {
  // The start values are set before the flag, so the dialog mounts with them. The query is only
  // read on mount: opening the same mode while it is already open keeps what was typed, whereas
  // another mode remounts the dialog through its `key`.
  usePaletteStart.setState({ mode, query })
  useUiStore.getState().setPaletteOpen(true)
}

const closePalette = (): void => useUiStore.getState().setPaletteOpen(false)

function PaletteOverlay() {
  const isOpen = useUiStore(({ paletteOpen }) => paletteOpen)
  const { mode, query } = usePaletteStart()
  const isAppBlocked = useIsAppBlocked()
  const hasTerminals = useRegistered(getTabRenderer) !== undefined

  // `tab.new` exists only while a tab renderer is registered. The returned function removes the
  // action when that ends.
  useEffect(() => (hasTerminals ? registerAction('tab.new', () => openPalette('new-tab')) : undefined), [hasTerminals])
  useEffect(() => {
    // Rendering null hides the palette at once, but the flag must be cleared too, or the palette
    // would come back as soon as the block ends.
    if (isAppBlocked && isOpen) closePalette()
  }, [isAppBlocked, isOpen])

  const [isIdle, setIdle] = useState(false)
  useEffect(() => {
    // Puts off mounting `ListsAhead` until the browser has been idle once, so that it does not
    // compete with the first render.
    const idle = requestIdleCallback(() => setIdle(true))
    return () => cancelIdleCallback(idle)
  }, [])

  if (isAppBlocked) return null
  return (
    <>
      {isIdle && hasTerminals && <ListsAhead />}
      {isOpen && (
        <PaletteDialog key={mode} mode={mode} firstQuery={query} hasTerminals={hasTerminals} onClose={closePalette} />
      )}
    </>
  )
}

interface PaletteDialogProps {
  mode: PaletteMode
  firstQuery: string
  hasTerminals: boolean
  onClose: () => void
}

function PaletteDialog({ mode, firstQuery, hasTerminals, onClose }: PaletteDialogProps) {
  const { t } = useTranslation('palette')
  // The initializer runs during the first render, before the search field takes the focus, so it
  // still sees where the focus was.
  const [openers] = useState(noteFocus)
  const title = t(mode === 'new-tab' ? 'newTab.title' : 'title')

  /**
   * The focus returns to its previous place before anything runs, so that the action can move it. If it opens nothing, the
   * palette is there again with what was typed.
   */
  function closeThen(run?: PaletteEntry['run'], query = ''): void {
    // Closes synchronously. With an ordinary update the dialog would still be mounted while the
    // focus is restored and the action runs.
    flushSync(onClose)
    // The first noted element that is still in the document gets the focus; the others may have
    // gone while the palette was open.
    openers.find(({ isConnected }) => isConnected)?.focus()
    try {
      const opened = run?.()
      // Only a promise that resolves to exactly `false` opens the palette again. An action that
      // resolves to undefined counts as done.
      if (opened instanceof Promise) void opened.then((isOpen) => isOpen === false && openPalette(mode, query))
    } catch (error) {
      // Catches what the action throws while it starts, and passes it on as a notice.
      notifyPaneLimit(error)
    }
  }

  return (
    <Dialog.Root open onOpenChange={() => closeThen()}>
      <Dialog.Portal>
        <Dialog.Overlay
          data-dims=""
          className="fixed inset-x-0 top-titlebar bottom-0 z-dialog flex items-start justify-center bg-overlay p-4 pt-[10vh]"
        >
          <Dialog.Content
            aria-describedby={undefined}
            onEscapeKeyDown={(event) => isEscapeTaken(event) && event.preventDefault()}
            onCloseAutoFocus={(event) => event.preventDefault()}
            className="flex max-h-full w-[38rem] max-w-full flex-col overflow-hidden rounded-xl border bg-raised shadow-dialog outline-none"
          >
            <Dialog.Title className="sr-only">{title}</Dialog.Title>
            <PaletteSearch
              mode={mode}
              firstQuery={firstQuery}
              hasTerminals={hasTerminals}
              title={title}
              closeThen={closeThen}
            />
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  )
}

type ChoosingKey = Pick<KeyboardEvent, 'ctrlKey' | 'metaKey' | 'shiftKey'>

interface PaletteSearchProps {
  mode: PaletteMode
  firstQuery: string
  hasTerminals: boolean
  title: string
  closeThen: (run: PaletteEntry['run'], query?: string) => void
}

function PaletteSearch({ mode, firstQuery, hasTerminals, title, closeThen }: PaletteSearchProps) {
  const { t } = useTranslation(['palette', 'common'])
  const [query, setQuery] = useState(firstQuery)
  // Ids in the order of picking. They are kept even if their host disappears; `picked` leaves
  // those out.
  const [pickedIds, setPickedIds] = useState<string[]>([])
  const list = useRef<VirtualListHandle>(null)
  const listId = useId()
  const rowHeight = ROW_REM * UI_SCALE_ROOT_PX[useUiScale()]

  const { entries, hosts, isLoading } = usePaletteEntries(query, mode, hasTerminals)
  const highlight = useHighlight({
    items: entries,
    keyOf: ({ id }) => id,
    indexOf: (id) => entries.indexOf(id),
    isLoading,
  })
  /** Enter, pressed before all entries were there, and what was typed after it. */
  const early = useRef<{ key: ChoosingKey; typeHeldKeys: () => Promise<void> }>(undefined)
  // Takes the stored Enter exactly once. It is carried out only if loading has ended; if the
  // palette is unmounted while still loading, it is dropped. The held keys are released in either
  // case and after `enter`, so they go to whatever has the focus by then.
  const takeEarly = useEffectEvent(() => {
    const taken = early.current
    early.current = undefined
    if (taken && !isLoading) enter(taken.key)
    void taken?.typeHeldKeys()
  })
  // Once React has finished, which could not close the palette before.
  useEffect(() => () => queueMicrotask(() => takeEarly()), [isLoading])
  const isNewTab = mode === 'new-tab'

  // A selected host may be deleted meanwhile, here or on another device.
  const picked = useMemo(
    () => pickedIds.flatMap((id) => hosts.find((host) => host.id === id) ?? []),
    [pickedIds, hosts],
  )
  const pick = (id: string) =>
    setPickedIds(pickedIds.includes(id) ? pickedIds.filter((other) => other !== id) : [...pickedIds, id])
  // With ids a and b picked and b deleted meanwhile, `picked` holds one host, so it opens as a
  // tab. Two or more open in a new workspace.
  const openPicked = () => closeThen(() => openHosts(picked, picked.length > 1 ? 'newWorkspace' : 'tab'))

  function search(text: string): void {
    setQuery(text)
    // The old highlight belongs to the previous results, so a new query starts again at the top of
    // the list.
    highlight.reset()
    list.current?.scrollToIndex(0)
  }

  function step(delta: 1 | -1): void {
    // `highlight.step` moves the highlight and gives the index to scroll to, which may be a row
    // that is not rendered yet.
    if (entries.length > 0) list.current?.scrollToIndex(highlight.step(delta))
  }

  function enter(key: ChoosingKey): void {
    const { ctrlKey, metaKey, shiftKey } = key
    const highlighted = highlight.item
    // Enter before any result is remembered, and the keys after it are held back. Thanks to `??=`,
    // a further Enter keeps the first one and does not start a second hold.
    if (!highlighted && isLoading) early.current ??= { key, typeHeldKeys: holdKeys() }
    else if (isNewTab && (ctrlKey || metaKey)) {
      // In new-tab mode the modifier picks or unpicks a host and leaves the palette open. On an
      // entry without a host it does nothing, and does not fall through to running it.
      if (highlighted?.hostId) pick(highlighted.hostId)
    } else if (shiftKey && picked.length > 0) openPicked()
    else if (highlighted) closeThen(((ctrlKey || metaKey) && highlighted.runWithModifier) || highlighted.run, query)
  }

  function onKeyDown(event: KeyboardEvent): void {
    // While text is being composed with an input method, the arrows and Enter belong to its own
    // candidate list.
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'ArrowDown') step(1)
    else if (event.key === 'ArrowUp') step(-1)
    else if (event.key === 'Enter') enter(event)
    else return
    // Reached only for the three handled keys, so the arrows do not move the caret. All other keys
    // keep their normal effect in the field.
    event.preventDefault()
  }

  return (
    <>
      <label className="flex h-12 shrink-0 items-center gap-2.5 border-b px-4">
        <SearchIcon className="text-subtle" />
        <input
          autoFocus
          role="combobox"
          aria-label={title}
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={highlight.item && optionId(listId, highlight.item.id)}
          autoComplete="off"
          spellCheck={false}
          placeholder={t(isNewTab ? 'newTab.placeholder' : 'placeholder')}
          value={query}
          onChange={(event) => search(event.target.value)}
          onKeyDown={onKeyDown}
          className="h-full min-w-0 flex-1 text-lg outline-none"
        />
      </label>
      <VirtualList
        ref={list}
        id={listId}
        role="listbox"
        aria-label={title}
        items={entries}
        estimateSize={rowHeight}
        // Keeps the focus in the search field.
        onMouseDown={(event) => event.preventDefault()}
        className="my-1.5 h-auto max-h-[22.5rem] px-1.5"
        empty={<p className="py-6 text-center text-muted">{t(isLoading ? 'common:app.loading' : 'empty')}</p>}
        renderItem={(entry, index) => (
          <PaletteRow
            id={optionId(listId, entry.id)}
            entry={entry}
            position={[index + 1, entries.length]}
            heading={entry.group === entries.at(index - 1)?.group ? undefined : t(GROUPS[entry.group].heading)}
            isHighlighted={index === highlight.index}
            pick={
              isNewTab &&
              entry.hostId !== undefined && {
                label: t('newTab.select', { label: entry.label }),
                isPicked: pickedIds.includes(entry.hostId),
                // The condition above has already ruled out undefined; the `!` repeats that for
                // the callback.
                toggle: () => pick(entry.hostId!),
              }
            }
            onHighlight={() => highlight.set(entry)}
            onChoose={() => closeThen(entry.run)}
          />
        )}
      />
      <Result entries={query === '' || isLoading ? undefined : entries} />
      <footer className="flex min-h-10 shrink-0 items-center justify-between gap-3 border-t py-1 pr-1.5 pl-4 text-xs text-muted">
        <span className="wrap-anywhere">
          {highlight.item?.hint ?? t(isNewTab ? 'newTab.hint' : 'hint', { mod: modifierName() })}
        </span>
        {picked.length > 0 && (
          <Button variant="primary" size="sm" onClick={openPicked}>
            {t('newTab.openPicked', { count: picked.length })}
          </Button>
        )}
      </footer>
    </>
  )
}

/**
 * Gives screen readers the first result and the number of results. Without `entries`, which is the
 * case for an empty query or while loading, no text is passed on.
 */
function Result({ entries }: { entries?: EntryList }) {
  const { t } = useTranslation('palette')
  const first = entries?.at(0)
  // Missing parts are left out: the label "db1" with no detail and the hint "Connect" reads "db1,
  // Connect".
  const name = [first?.label, first?.detail, first?.hint].filter(Boolean).join(', ')
  return <SearchResult text={entries && (first ? t('found', { first: name, count: entries.length }) : t('empty'))} />
}

interface PaletteRowProps {
  /**
   * Must equal the `aria-activedescendant` of the search field, which is how the highlighted row
   * is announced while the focus stays in the field. Both come from `optionId`.
   */
  id: string
  entry: PaletteEntry
  /** The index and the total, for screen readers, since most rows are not rendered. */
  position: [number, number]
  /** Shown above the first row of a group. */
  heading?: string
  isHighlighted: boolean
  /**
   * False outside new-tab mode and for entries without a host; the row then shows the icon of its
   * group in place of a checkbox.
   */
  pick?: false | { label: string; isPicked: boolean; toggle: () => void }
  onHighlight: () => void
  onChoose: () => void
}

/**
 * Renders one option, preceded by the heading if it begins a group. `aria-selected` follows the
 * highlight, not the checkbox. The checkbox stops its click from bubbling, since the row's own
 * click handler would otherwise choose the entry and close the palette.
 */
function PaletteRow({ id, entry, position, heading, isHighlighted, pick, onHighlight, onChoose }: PaletteRowProps) {
  const { label, detail, vaultId, shortcut, group } = entry
  const { Icon } = GROUPS[group]
  return (
    <>
      {heading && <div className="px-2.5 pt-2 pb-1 text-xs font-medium text-muted">{heading}</div>}
      <div
        id={id}
        role="option"
        aria-selected={isHighlighted}
        aria-posinset={position[0]}
        aria-setsize={position[1]}
        // Not `onPointerEnter`: rows that scroll below a resting pointer must not take the highlight from the keyboard.
        onPointerMove={onHighlight}
        onClick={onChoose}
        className={cn('flex h-control items-center gap-2.5 rounded-md px-2.5', isHighlighted && 'bg-primary-surface')}
      >
        {pick ? (
          <input
            type="checkbox"
            tabIndex={-1}
            aria-label={pick.label}
            checked={pick.isPicked}
            onChange={pick.toggle}
            onClick={(event) => event.stopPropagation()}
            className="mx-px size-3.5 shrink-0 accent-primary"
          />
        ) : (
          <Icon className={isHighlighted ? 'text-primary' : 'text-subtle'} />
        )}
        <span className="truncate">{label}</span>
        <span className="min-w-0 flex-1 truncate text-sm text-muted">{detail && <CodeText>{detail}</CodeText>}</span>
        {vaultId && <VaultBadge vaultId={vaultId} />}
        {shortcut && <Kbd accelerator={shortcut} platform={shortcutPlatform()} />}
      </div>
    </>
  )
}
