/*
 * Runs the search field and its result list, with the focus kept in the field. Typing changes the
 * query, from which `usePaletteEntries` makes the entries; the arrow keys and the pointer move a
 * highlight that is announced through `aria-activedescendant`. Enter or a click passes the entry's
 * action to `closeThen`, so the palette is gone before the action runs. In the "new-tab" mode,
 * hosts can also be picked and opened together, and the picks outlast a change of the query.
 */
import { type KeyboardEvent, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../commands/accelerators.ts'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { SearchIcon } from '../../kit/icons.tsx'
import { VirtualList, type VirtualListHandle } from '../../kit/screens/VirtualList.tsx'
import { UI_SCALE_ROOT_PX, useUiScale } from '../../theme/scale.ts'
import { openHosts } from '../../workspace/open-hosts.ts'
import { type PaletteMode, usePaletteEntries } from './entries.ts'
import { GROUPS, PaletteRow, ROW_REM } from './PaletteRow.tsx'

interface PaletteSearchProps {
  mode: PaletteMode
  hasTerminals: boolean
  title: string
  closeThen: (run: () => unknown) => void
}

export function PaletteSearch({ mode, hasTerminals, title, closeThen }: PaletteSearchProps) {
  const { t } = useTranslation(['palette', 'common'])
  const [query, setQuery] = useState('')
  // An id rather than an index, so the highlight stays with its entry when results load or change
  // order. Empty means the first row, whichever entry that is.
  const [highlightId, setHighlightId] = useState('')
  const [pickedIds, setPickedIds] = useState<string[]>([])
  const list = useRef<VirtualListHandle>(null)
  // Rows are named by this id and their index, and `aria-activedescendant` builds the same name,
  // so the two must change together.
  const listId = useId()
  const rowHeight = ROW_REM * UI_SCALE_ROOT_PX[useUiScale()]

  // `hosts` is the whole list, not just the matches, so a picked host still resolves while the
  // query hides it.
  const { entries, hosts, isLoading } = usePaletteEntries(query, mode, hasTerminals)
  const found = highlightId ? entries.indexOf(highlightId) : 0
  // A negative index falls back to the first row.
  const at = Math.max(0, found)
  // Undefined when nothing matches; Enter then has no entry to run.
  const highlighted = entries.at(at)
  const isNewTab = mode === 'new-tab'
  const mod = shortcutPlatform() === 'darwin' ? '⌘' : 'Ctrl'

  // A selected host may be deleted meanwhile, here or on another device.
  const picked = useMemo(
    () => pickedIds.flatMap((id) => hosts.find((host) => host.id === id) ?? []),
    [pickedIds, hosts],
  )
  // Toggles a host. A new pick goes to the end, and the hosts open in that order: with a and b
  // picked, toggling a twice gives b, a.
  const pick = (id: string) =>
    setPickedIds(pickedIds.includes(id) ? pickedIds.filter((other) => other !== id) : [...pickedIds, id])
  // One host opens as a tab, two or more as a new workspace.
  const openPicked = () => closeThen(() => openHosts(picked, picked.length > 1 ? 'newWorkspace' : 'tab'))

  // New text puts the highlight and the scroll position back at the top, where the best match is
  // expected.
  function search(text: string): void {
    setQuery(text)
    setHighlightId('')
    list.current?.scrollToIndex(0)
  }

  function step(delta: number): void {
    // With no entries, the remainder below would be NaN.
    if (entries.length === 0) return
    // Wraps around at both ends. Of 5 entries, going up from 0 gives (0 - 1 + 5) % 5 = 4, and
    // going down from 4 gives 10 % 5 = 0. The added length is needed because -1 % 5 is -1 in
    // JavaScript.
    const to = (at + delta + entries.length) % entries.length
    setHighlightId(entries.at(to)!.id)
    list.current?.scrollToIndex(to)
  }

  // The order of the cases matters: in the "new-tab" mode Ctrl or Cmd picks, even with Shift held;
  // then Shift opens the picks, if there are any; otherwise the entry runs. An entry without
  // `runWithModifier` does the same with and without the modifier.
  function enter({ ctrlKey, metaKey, shiftKey }: KeyboardEvent): void {
    if (isNewTab && (ctrlKey || metaKey)) {
      // A row that is no host does nothing here, rather than run by surprise.
      if (highlighted?.hostId) pick(highlighted.hostId)
    } else if (shiftKey && picked.length > 0) openPicked()
    else if (highlighted) closeThen(((ctrlKey || metaKey) && highlighted.runWithModifier) || highlighted.run)
  }

  function onKeyDown(event: KeyboardEvent): void {
    // While an input method is composing, Enter and the arrows belong to it, so confirming a word
    // must not run an entry.
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'ArrowDown') step(1)
    else if (event.key === 'ArrowUp') step(-1)
    else if (event.key === 'Enter') enter(event)
    else return
    // Stops the arrows from moving the caret. Other keys have returned by now and keep their
    // default.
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
          aria-activedescendant={highlighted && `${listId}-${at}`}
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
            id={`${listId}-${index}`}
            entry={entry}
            position={[index + 1, entries.length]}
            heading={entry.group === entries.at(index - 1)?.group ? undefined : t(GROUPS[entry.group].heading)}
            isHighlighted={index === at}
            pick={
              isNewTab &&
              entry.hostId !== undefined && {
                label: t('newTab.select', { label: entry.label }),
                isPicked: pickedIds.includes(entry.hostId),
                // The check of `hostId` above does not carry over into this callback for
                // TypeScript, hence the assertion.
                toggle: () => pick(entry.hostId!),
              }
            }
            onHighlight={() => setHighlightId(entry.id)}
            onChoose={() => closeThen(entry.run)}
          />
        )}
      />
      <footer className="flex h-10 shrink-0 items-center justify-between gap-3 border-t pr-1.5 pl-4 text-xs text-muted">
        <span className="line-clamp-2">{t(isNewTab ? 'newTab.hint' : 'hint', { mod })}</span>
        {picked.length > 0 && (
          <Button variant="primary" size="sm" onClick={openPicked}>
            {t('newTab.openPicked', { count: picked.length })}
          </Button>
        )}
      </footer>
    </>
  )
}
