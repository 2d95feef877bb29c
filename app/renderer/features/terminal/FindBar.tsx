/*
 * Searches the text of a terminal from a small bar over its pane. Every change of the query or a
 * toggle, and every step to another match, goes through one find function, which marks the match
 * in the terminal and tells the bar whether there was one. Regular expressions are first tried on
 * the buffer's text, which takes time, so searches are numbered and an outdated one stops. The bar
 * moves to the other edge when it would cover the match.
 */
import type { IBuffer } from '@xterm/xterm'
import { type KeyboardEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../commands/accelerators.ts'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { cn } from '../../kit/cn.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { ChevronIcon, CloseIcon } from '../../kit/icons.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { useKept } from '../../state/kept.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import type { SearchOptions, TerminalController } from '../../workspace/terminal/controller.ts'
import { findRunaway } from '../../workspace/terminal/pattern-trial.ts'
import { useTerminalUi } from '../../workspace/terminal-ui.ts'
import { closeFind } from './actions.ts'

/**
 * The first part is the key in the search state and also the end of the label's translation key;
 * the second is the text on the button.
 */
const TOGGLES = [
  ['caseSensitive', 'Aa'],
  ['wholeWord', 'W'],
  ['regex', '.*'],
] as const

const NOTHING = { query: '', caseSensitive: false, wholeWord: false, regex: false }

/**
 * The row is mounted only while find is open for this pane, so its message and its position start
 * afresh each time. The search itself is kept under the pane's id.
 */
export function FindBar({ pane: { paneId } }: PaneSlotProps) {
  const isOpen = useTerminalUi(({ findPaneId }) => findPaneId === paneId)
  return isOpen && <SearchRow paneId={paneId} />
}

function SearchRow({ paneId }: { paneId: string }) {
  const { t } = useTranslation('terminal')
  const [search, setSearch] = useKept(paneId, 'find', NOTHING)
  const [isMissing, setMissing] = useState(false)
  const [isAtBottom, setAtBottom] = useState(false)
  const bar = useRef<HTMLElement>(null)
  // The number of the latest search. It is a ref because a search that waits must see the current
  // value, and a change needs no render.
  const searches = useRef(0)

  async function find({ query, ...flags }: typeof search, how: SearchOptions): Promise<void> {
    const terminal = getController(paneId)
    const number = ++searches.current
    const canSearch = !flags.regex || (terminal && (await isSearchable(terminal, query, flags.caseSensitive)))
    // Only a regular expression waits above. If 'a' is still being tried when 'ab' is typed,
    // search 1 finds the counter at 2 and stops. It also stops if find was closed or moved to
    // another pane, as it would otherwise mark a match with no bar.
    if (number !== searches.current || useTerminalUi.getState().findPaneId !== paneId) return
    const isFound = canSearch && terminal?.search(query, { ...flags, ...how })
    // Without a match the old marks must go. With one, the bar changes edges only if it covers the
    // match, so it does not jump about while stepping.
    if (!isFound) terminal?.clearSearch()
    else if (isSelectionBelow(bar.current!, terminal!)) setAtBottom((was) => !was)
    // An empty query finds nothing either, but is no reason for a message.
    setMissing(query !== '' && !isFound)
  }

  /** Begins at the newest match, which is mostly the one wanted. A longer query goes on from the match that is shown. */
  function change(patch: Partial<typeof search>): void {
    const next = { ...search, ...patch }
    // Going from 'err' to 'erro' keeps the shown match as the starting point; 'er' or 'warn'
    // clears it, so the search begins anew.
    if (search.query === '' || !next.query.startsWith(search.query)) getController(paneId)?.clearSearch()
    setSearch(next)
    // Takes next and not search, which holds the old values until the next render.
    void find(next, { direction: 'prev' })
  }

  function onKeyDown({ key, shiftKey, target, nativeEvent }: KeyboardEvent): void {
    // Enter and Escape belong to the input method while it is composing text.
    if (isComposing(nativeEvent)) return
    if (key === 'Escape') closeFind(paneId)
    // Limited to the input, because Enter on a button already clicks it and would search a second
    // time.
    if (key === 'Enter' && target instanceof HTMLInputElement)
      void find(search, { direction: shiftKey ? 'next' : 'prev' })
  }

  return (
    <search
      ref={bar}
      onKeyDown={onKeyDown}
      className={cn(
        'absolute right-4 flex max-w-[calc(100%-1.5rem)] items-center gap-0.5 rounded-lg border bg-raised p-1 shadow-floating',
        isAtBottom ? 'bottom-2' : 'top-2',
      )}
    >
      <output className="px-1.5 text-sm whitespace-nowrap text-muted empty:px-0">
        {isMissing && t('find.noResults')}
      </output>
      <Input
        autoFocus
        aria-label={t('find.placeholder')}
        placeholder={t('find.placeholder')}
        invalid={isMissing}
        value={search.query}
        onChange={(event) => change({ query: event.target.value })}
        className="mr-1 h-control-sm w-48"
      />
      {TOGGLES.map(([flag, face]) => (
        <IconButton
          key={flag}
          size="sm"
          label={t(`find.${flag}`)}
          aria-pressed={search[flag]}
          onClick={() => change({ [flag]: !search[flag] })}
          className={cn('font-mono text-sm', search[flag] ? 'bg-primary-surface text-primary' : 'text-muted')}
        >
          {face}
        </IconButton>
      ))}
      <IconButton size="sm" label={t('find.previous')} onClick={() => void find(search, { direction: 'prev' })}>
        <ChevronIcon direction="down" className="rotate-180" />
      </IconButton>
      <IconButton size="sm" label={t('find.next')} onClick={() => void find(search, { direction: 'next' })}>
        <ChevronIcon direction="down" />
      </IconButton>
      <IconButton size="sm" label={t('find.close')} onClick={() => closeFind(paneId)}>
        <CloseIcon />
      </IconButton>
    </search>
  )
}

/** Whether an element covers the selected match. */
function isSelectionBelow(cover: HTMLElement, { raw }: TerminalController): boolean {
  // The match is given in buffer rows and cells, the bar in pixels of the window, so the match is
  // converted before the two are compared.
  const selection = raw.getSelectionPosition()
  const screen = raw.element?.querySelector('.xterm-screen')?.getBoundingClientRect()
  if (!selection || !screen) return false
  const { start, end } = selection
  const { top, bottom, left } = cover.getBoundingClientRect()
  // With 24 rows on a screen 480 pixels high and row 100 at the top, row 103 lies 3 * 480 / 24 =
  // 60 pixels below the top.
  const yOf = (row: number) => screen.top + ((row - raw.buffer.active.viewportY) * screen.height) / raw.rows
  // A match over several rows is taken to reach the right edge, as its first row runs on to the
  // end.
  const right = start.y === end.y ? screen.left + (end.x * screen.width) / raw.cols : screen.right
  // The bar sits at the right, so only its left edge matters across. The end row counts in full,
  // hence the 1.
  return right > left && yOf(start.y) < bottom && yOf(end.y + 1) > top
}

/** An unfinished pattern may be invalid, and a valid one may take for ever. */
async function isSearchable({ raw }: TerminalController, source: string, caseSensitive: boolean): Promise<boolean> {
  try {
    // A pattern like '(' throws in the constructor and so counts as not searchable, just as one
    // that findRunaway reports.
    return !(await findRunaway([new RegExp(source, caseSensitive ? 'g' : 'gi')], logicalLines(raw.buffer.active)))
  } catch {
    return false
  }
}

/** The text of a buffer, with the rows of a wrapped line joined. */
function logicalLines(buffer: IBuffer): string[] {
  const lines: string[] = []
  for (let row = 0; row < buffer.length; row++) {
    const line = buffer.getLine(row)!
    // Spaces at the end are cut only on the last row of a line. Within a wrapped line they are
    // real text: 'foo ' and 'bar' must give 'foo bar'.
    const text = line.translateToString(!buffer.getLine(row + 1)?.isWrapped)
    // The first row can be a continuation whose beginning has left the scrollback; there is
    // nothing to pop then, and it starts a line itself.
    lines.push(line.isWrapped ? (lines.pop() ?? '') + text : text)
  }
  return lines
}
