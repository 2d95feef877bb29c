import { Dialog } from 'radix-ui'
import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../commands/accelerators.ts'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { Button } from '../../kit/Button.tsx'
import { isEscapeTaken } from '../../kit/escape.ts'
import { SearchIcon } from '../../kit/icons.tsx'
import { VirtualList, type VirtualListHandle } from '../../kit/VirtualList.tsx'
import { UI_SCALE_ROOT_PX, useUiScale } from '../../look/scale.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'
import { openHosts } from '../../workspace/open-hosts.ts'
import { type PaletteMode, usePaletteEntries } from './entries.ts'
import { PaletteRow, ROW_REM } from './PaletteRow.tsx'
import type { PaletteEntry } from './ranking.ts'

interface PaletteDialogProps {
  mode: PaletteMode
  hasTerminals: boolean
  onClose: () => void
}

type Host = NonNullable<PaletteEntry['host']>

const idOf = ({ id }: PaletteEntry) => id

export function PaletteDialog({ mode, hasTerminals, onClose }: PaletteDialogProps) {
  const { t } = useTranslation('palette')
  const [opener] = useState(() => document.activeElement)
  const [query, setQuery] = useState('')
  const [highlightId, setHighlightId] = useState('')
  const [picked, setPicked] = useState<Host[]>([])
  const list = useRef<VirtualListHandle>(null)
  const listId = useId()
  const rowHeight = ROW_REM * UI_SCALE_ROOT_PX[useUiScale()]

  const entries = usePaletteEntries(query, mode, hasTerminals)
  const at = highlightId
    ? Math.max(
        0,
        entries.findIndex(({ id }) => id === highlightId),
      )
    : 0
  const highlighted = entries[at]
  const isNewTab = mode === 'new-tab'
  const title = t(isNewTab ? 'newTab.title' : 'title')

  /** The focus is back where it was before anything runs, so that what runs may take it elsewhere. */
  function closeThen(run?: () => unknown): void {
    flushSync(onClose)
    if (opener instanceof HTMLElement) opener.focus()
    try {
      run?.()
    } catch (error) {
      notifyPaneLimit(error)
    }
  }

  const isPicked = (host: Host) => picked.some(({ id }) => id === host.id)
  const pick = (host: Host) => setPicked(isPicked(host) ? picked.filter(({ id }) => id !== host.id) : [...picked, host])
  const openPicked = () => closeThen(() => openHosts(picked, picked.length > 1 ? 'newWorkspace' : 'tab'))

  function search(text: string): void {
    setQuery(text)
    setHighlightId('')
    list.current?.scrollToIndex(0)
  }

  function step(delta: number): void {
    const to = (at + delta + entries.length) % entries.length
    setHighlightId(entries[to]?.id ?? '')
    if (entries[to]) list.current?.scrollToIndex(to)
  }

  function enter({ ctrlKey, metaKey, shiftKey }: KeyboardEvent): void {
    if (isNewTab && (ctrlKey || metaKey)) {
      if (highlighted?.host) pick(highlighted.host)
    } else if (shiftKey && picked.length > 0) openPicked()
    else if (highlighted) closeThen(highlighted.run)
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (isComposing(event.nativeEvent)) return
    if (event.key === 'ArrowDown') step(1)
    else if (event.key === 'ArrowUp') step(-1)
    else if (event.key === 'Enter') enter(event)
    else return
    event.preventDefault()
  }

  return (
    <Dialog.Root open onOpenChange={() => closeThen()}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-x-0 top-titlebar bottom-0 z-dialog flex items-start justify-center bg-overlay p-4 pt-[10vh]">
          <Dialog.Content
            aria-describedby={undefined}
            onEscapeKeyDown={(event) => isEscapeTaken(event) && event.preventDefault()}
            onCloseAutoFocus={(event) => event.preventDefault()}
            className="flex max-h-full w-[38rem] max-w-full flex-col overflow-hidden rounded-xl border bg-raised shadow-dialog outline-none"
          >
            <Dialog.Title className="sr-only">{title}</Dialog.Title>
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
              getKey={idOf}
              // The focus stays in the field, whatever is pressed here.
              onMouseDown={(event) => event.preventDefault()}
              className="my-1.5 h-auto max-h-[22.5rem] px-1.5"
              empty={<p className="py-6 text-center text-muted">{t('empty')}</p>}
              renderItem={(entry, index) => (
                <PaletteRow
                  id={`${listId}-${index}`}
                  entry={entry}
                  position={[index + 1, entries.length]}
                  opensGroup={entry.group !== entries[index - 1]?.group}
                  isHighlighted={index === at}
                  pick={isNewTab && entry.host && { isPicked: isPicked(entry.host), toggle: () => pick(entry.host!) }}
                  onHighlight={() => setHighlightId(entry.id)}
                  onChoose={() => closeThen(entry.run)}
                />
              )}
            />
            <footer className="flex h-10 shrink-0 items-center justify-between gap-3 border-t pr-1.5 pl-4 text-xs text-muted">
              <span className="truncate">
                {isNewTab
                  ? t('newTab.hint', { mod: shortcutPlatform() === 'darwin' ? '⌘' : 'Ctrl' })
                  : t('hintWithoutSnippets')}
              </span>
              {picked.length > 0 && (
                <Button variant="primary" size="sm" onClick={openPicked}>
                  {t('newTab.openPicked', { count: picked.length })}
                </Button>
              )}
            </footer>
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  )
}
