/*
 * Draws the completions of one terminal pane: the greyed rest of a line at the cursor, and a list
 * at the word with a card for details. What to show comes from the suggestions store. Where to
 * show it is measured from the terminal's elements and buffer, and written straight to the styles,
 * so that moving does not need a render. Both parts start invisible and are placed through
 * `followTerminal`. Mouse choices go to the pane's completer through the add-on's functions.
 */
import type { Terminal } from '@xterm/xterm'
import { type MouseEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { terminalCellWidth } from '#core-model/terminal/cell-width'
import { CodeText } from '../../kit/display/CodeText.tsx'
import type { PaneSlotProps } from '../../frame/registry.ts'
import {
  BranchIcon,
  FileIcon,
  FlagIcon,
  FolderIcon,
  HistoryIcon,
  PromptIcon,
  ServiceIcon,
  SnippetsIcon,
  SparkleIcon,
  SubcommandIcon,
  TrashIcon,
  ValueIcon,
  VariableIcon,
} from '../../kit/icons.tsx'
import { useSetting } from '../../state/settings.ts'
import { runtimes } from '../../workspace/runtime/runtimes.ts'
import { tabOfPane, useTabsStore } from '../../workspace/tabs-store.ts'
import { acceptSuggestion, removeSuggestion } from './addon.ts'
import { type Anchor, placePopup, sideOf, wordStart } from './placement.ts'
import { type Suggestion, suggestionsOf, useSuggestions } from './state.ts'

/** In rem. */
const MAX_HEIGHT = 14
/** Before a word is begun, the output above the prompt is often what it is copied from. */
const MAX_HEIGHT_BEFORE_WORD = 6
/**
 * In rem as well, and multiplied by the root font size for placement: at 16 px, 28 rem are 448 px.
 */
const MAX_WIDTH = 28
/**
 * Goes with the `w-72` class of the details card, which is 18 rem in Tailwind's default scale.
 * Change both together.
 */
const CARD_WIDTH = 18
/**
 * One shared array, because a selector that returned a new `[]` at each call would look changed
 * each time and cause needless renders.
 */
const NONE: readonly Suggestion[] = []

/**
 * `satisfies` makes a suggestion kind without an icon a type error.
 */
const KIND_ICONS = {
  command: PromptIcon,
  subcommand: SubcommandIcon,
  flag: FlagIcon,
  path: FileIcon,
  branch: BranchIcon,
  service: ServiceIcon,
  value: ValueIcon,
  variable: VariableIcon,
  history: HistoryIcon,
  snippet: SnippetsIcon,
  ai: SparkleIcon,
} satisfies Record<Suggestion['kind'], unknown>

/** Only the small `Ghost` reads what changes with every key, so the list renders only when its items change. */
export function Autocomplete({ pane: { paneId } }: PaneSlotProps) {
  // The store has one `shown` for all panes, so the pane is compared here. The children read
  // `shown` without that check and rely on being mounted only for their own pane.
  const hasGhost = useSuggestions(({ shown }) => shown?.paneId === paneId && shown.ghost !== null)
  const hasItems = useSuggestions(({ shown }) => shown?.paneId === paneId && shown.items.length > 0)
  return (
    <>
      {hasGhost && <Ghost paneId={paneId} />}
      {hasItems && <Popup paneId={paneId} />}
    </>
  )
}

/** The rest of the most likely command line, in grey after the cursor. */
function Ghost({ paneId }: { paneId: string }) {
  const text = useSuggestions(({ shown }) => shown?.ghost ?? '')
  const ghost = useRef<HTMLDivElement>(null)
  // Destructuring a string goes by code points, so a first character made of two UTF-16 units
  // stays whole. An empty text gives an empty `first` and `rest`.
  const [first = '', ...rest] = text

  // Depends on the pane alone: the place follows from the cursor, not from the text, so typing
  // does not set up the subscriptions again. Font and theme are read at each update, so changed
  // options are picked up by the next one.
  useLayoutEffect(() => {
    const runtime = runtimes.get(paneId)
    if (!runtime) return undefined
    const { ctl, el } = runtime
    return followTerminal(ctl.raw, el, () => {
      const cell = cursorCell(paneId)
      const { style } = ghost.current!
      // Hidden rather than unmounted while the cursor is out of view, because a later scroll can
      // bring it back.
      style.visibility = cell ? 'visible' : 'hidden'
      if (!cell) return
      const { fontFamily = 'monospace', fontSize = 14, letterSpacing, cursorStyle = 'block', theme } = ctl.raw.options
      // The width ends at the edge of the grid, where the text is cut off. With 80 columns of 9 px
      // and the cursor in column 70, 90 px are left.
      Object.assign(style, {
        left: `${cell.left}px`,
        top: `${cell.top}px`,
        maxWidth: `${cell.gridRight - cell.left}px`,
        height: `${cell.height}px`,
        lineHeight: `${cell.height}px`,
        fontFamily,
        fontSize: `${fontSize}px`,
        letterSpacing: `${letterSpacing ?? 0}px`,
        color: theme?.foreground ?? '',
      })
      // Draws a steady block cursor over the terminal's own, or the character on it would disappear whenever that
      // blinks.
      const { style: letter } = ghost.current!.firstElementChild as HTMLElement
      // Both colors are needed, because the letter takes the background's and the block the
      // cursor's. In the other case, the empty strings below remove the inline values, so that the
      // inherited color and the class's opacity apply again.
      const isOnBlock = cursorStyle === 'block' && theme?.background !== undefined && theme.cursor !== undefined
      letter.color = isOnBlock ? theme.background! : ''
      letter.backgroundColor = isOnBlock ? theme.cursor! : ''
      letter.opacity = isOnBlock ? '1' : ''
    })
  }, [paneId])

  // The effect finds the first character through `firstElementChild`, so its span must stay first.
  return (
    <div
      ref={ghost}
      aria-hidden
      data-ghost
      // What is being composed stands in the same place.
      className="pointer-events-none invisible absolute overflow-hidden whitespace-pre in-[[data-terminal-surface]:has(.composition-view.active)]:hidden"
    >
      <span className="inline-block opacity-70">{first}</span>
      <span className="opacity-70">{rest.join('')}</span>
    </div>
  )
}

/** The suggestions below the word that they complete. The focus stays in the terminal. */
function Popup({ paneId }: { paneId: string }) {
  const { t } = useTranslation('terminal')
  const items = useSuggestions(({ shown }) => shown?.items ?? NONE)
  const index = useSuggestions(({ shown }) => shown?.index ?? -1)
  const hasGhost = useSuggestions(({ shown }) => (shown?.ghost ?? null) !== null)
  const popup = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const [side, setSide] = useState<'left' | 'right' | null>(null)
  // Without a selection, the index of -1 becomes 0 and the first item is described. An empty list
  // gives undefined, and then no card is drawn.
  const described = items[Math.max(index, 0)]
  const tab = useTabKey(paneId)
  // `items[-1]` is undefined, so without a selection the hint comes from `HINTS`, whose second
  // entry is the one for a visible ghost.
  const hint = items[index]?.kind === 'history' ? 'autocomplete.hintCommand' : HINTS[tab][hasGhost ? 1 : 0]

  // Runs again for new items, because they change the size of the popup without any event from the
  // terminal. As a layout effect, it places the popup before the browser paints.
  useLayoutEffect(() => {
    const runtime = runtimes.get(paneId)
    if (!runtime) return undefined
    const { ctl, el } = runtime
    return followTerminal(ctl.raw, el, () => {
      const { style, offsetWidth, offsetHeight } = popup.current!
      const { clientHeight, scrollHeight } = list.current!
      // The fallback applies if the font size cannot be parsed, as NaN would spoil all the sizes
      // below.
      const rem = parseFloat(getComputedStyle(document.documentElement).fontSize) || 16
      const pane = { width: el.clientWidth, height: el.clientHeight }
      const cell = cursorCell(paneId)
      // Read from the store here and not through a hook, so that a changed query alone does not
      // render the list.
      const { query = '', tokenStart = 0 } = suggestionsOf(paneId) ?? {}
      const word = query.slice(tokenStart)
      const max = word === '' ? MAX_HEIGHT_BEFORE_WORD : MAX_HEIGHT
      // While the cursor is out of view, the anchor is a point at the bottom left of the pane.
      const anchor = cell ? anchorOf(cell, ctl.raw.cols, word) : { left: 0, top: pane.height, height: 0 }
      // The height with all suggestions, so that the side does not depend on how many are visible.
      const size = { width: Math.min(offsetWidth, MAX_WIDTH * rem), height: offsetHeight - clientHeight + scrollHeight }
      // The height passed on includes the hint and the padding: if the popup is 190 px high and
      // its list shows 150 of 400 px, it is 190 - 150 + 400 = 440 px.
      const { left, top, maxHeight, maxWidth } = placePopup(anchor, pane, size, max * rem)
      Object.assign(style, {
        left: `${left}px`,
        top: `${top}px`,
        maxHeight: `${maxHeight}px`,
        maxWidth: `${Math.min(maxWidth, MAX_WIDTH * rem)}px`,
        visibility: 'visible',
      })
      // Uses the width that the popup can really get. While the side is null, the card is left
      // out.
      setSide(sideOf(left, Math.min(size.width, maxWidth), pane.width, CARD_WIDTH * rem))
    })
  }, [paneId, items])

  // For -1 there is no such child and nothing scrolls. With `nearest`, an option that is already
  // in view stays where it is.
  useLayoutEffect(() => {
    list.current!.children[index]?.scrollIntoView({ block: 'nearest' })
  }, [index])

  function accept(event: MouseEvent, item: Suggestion): void {
    // Keeps the focus in the terminal.
    event.preventDefault()
    // Other buttons are kept from moving the focus, too, but accept nothing.
    if (event.button === 0) acceptSuggestion(paneId, item)
  }

  // The key joins kind and line, so that the same command line can be listed once for each kind,
  // for example from the history and from a snippet.
  return (
    <div
      ref={popup}
      className="invisible absolute flex w-max min-w-48 flex-col rounded-lg border bg-raised p-1 shadow-floating"
    >
      <div
        ref={list}
        role="listbox"
        aria-label={t('autocomplete.label')}
        className="min-h-0 overflow-x-hidden overflow-y-auto"
      >
        {items.map((item, at) => (
          <Option
            key={`${item.kind} ${item.line}`}
            item={item}
            isSelected={at === index}
            onMouseDown={(event) => accept(event, item)}
            onRemove={item.kind === 'history' ? () => removeSuggestion(paneId, item) : undefined}
          />
        ))}
      </div>
      <p className="shrink-0 truncate px-2 pt-1 text-xs text-subtle">{t(hint)}</p>
      {side && described?.detail && <Details item={described} side={side} />}
    </div>
  )
}

/** Without a greyed command, and with one. */
const HINTS = {
  inserts: ['autocomplete.hint', 'autocomplete.hintGhost'],
  isForShell: ['autocomplete.hintShell', 'autocomplete.hintGhostShell'],
  hasNoUse: ['autocomplete.hintChoose', 'autocomplete.hintGhostChoose'],
} as const

/** What Tab would do now. */
function useTabKey(paneId: string): keyof typeof HINTS {
  const isForSuggestions = useSetting('autocompleteTab') === 'suggestions'
  // The selector ignores its argument and looks up the tab itself; the hook is there to repeat the
  // lookup when the tabs change. A pane without a tab counts as not broadcasting.
  const isBroadcast = useTabsStore(() => tabOfPane(paneId)?.broadcast === true)
  return useSuggestions(({ shown }) => {
    // A selected item comes first, because Tab then accepts it whatever the setting or the
    // broadcast.
    if (shown && shown.index >= 0) return 'inserts'
    if (!shown?.afterTab || !isForSuggestions || isBroadcast) return 'isForShell'
    // If the line after Tab equals the query, the key would change nothing. For the query `git
    // ch`, an `afterTab` of `git checkout` gives `inserts`, and one of `git ch` gives `hasNoUse`.
    return shown.afterTab === shown.query ? 'hasNoUse' : 'inserts'
  })
}

interface OptionProps {
  item: Suggestion
  isSelected: boolean
  onMouseDown: (event: MouseEvent) => void
  /**
   * Undefined leaves out the trash icon. Only history items get a function.
   */
  onRemove: (() => void) | undefined
}

function Option({ item, isSelected, onMouseDown, onRemove }: OptionProps) {
  const { kind, label, line, description } = item
  const { t } = useTranslation('terminal')
  // Files and folders share the kind `path`; a slash at the end of the label marks the folder.
  const Icon = kind === 'path' && label.endsWith('/') ? FolderIcon : KIND_ICONS[kind]
  // Others may have written the command, so it is shown to its end.
  const isSaved = kind === 'history' || kind === 'snippet'
  return (
    <div
      role="option"
      aria-selected={isSelected}
      onMouseDown={onMouseDown}
      className="flex min-h-control-sm items-center gap-2 rounded-md px-2 hover:bg-hover aria-selected:bg-primary-surface aria-selected:text-primary"
    >
      <Icon className="size-3.5 shrink-0" />
      {kind === 'ai' ? (
        <span className="truncate">{t('autocomplete.askAi', { text: label })}</span>
      ) : isSaved ? (
        <span className="min-w-0 flex-1 wrap-anywhere">
          {kind === 'snippet' && <span className="mr-2">{label}</span>}
          <span className="font-mono">
            <CodeText>{line}</CodeText>
          </span>
        </span>
      ) : (
        <span className="max-w-full shrink-0 truncate font-mono">
          <CodeText>{label}</CodeText>
        </span>
      )}
      {!isSaved && <span className="min-w-0 flex-1 truncate text-sm text-muted">{description}</span>}
      <span className="text-xs text-subtle uppercase">{t(`autocomplete.kinds.${kind}`)}</span>
      {onRemove && (
        // An option may contain no button. Without a mouse, its key does the same.
        <span
          aria-hidden
          title={t('history.remove')}
          onMouseDown={(event) => {
            // Keeps the focus in the terminal.
            event.preventDefault()
            // Otherwise the event would bubble to the option, which would accept the command that
            // is being removed.
            event.stopPropagation()
            if (event.button === 0) onRemove()
          }}
          className="rounded-sm text-subtle hover:text-text"
        >
          <TrashIcon className="size-3.5" />
        </span>
      )}
    </div>
  )
}

/**
 * Positioned absolutely beside the popup, so it adds nothing to the width that is measured for
 * placement.
 */
function Details({ item: { description, detail }, side }: { item: Suggestion; side: 'left' | 'right' }) {
  const { t } = useTranslation('terminal')
  return (
    <div
      data-side={side}
      className="absolute top-0 max-h-56 w-72 overflow-y-auto rounded-lg border bg-raised p-3 text-sm shadow-floating data-[side=left]:right-full data-[side=left]:mr-1 data-[side=right]:left-full data-[side=right]:ml-1"
    >
      {detail?.usage && <p className="mb-1 font-mono break-words">{detail.usage}</p>}
      <p className="text-muted">{detail?.text ?? description}</p>
      {detail?.arg && <p className="mt-1 text-subtle">{t('autocomplete.takes', { arg: detail.arg })}</p>}
    </div>
  )
}

/**
 * Lengths are in pixels from the pane's top left corner. Column and row count from 0 within the
 * visible part of the terminal.
 */
interface CursorCell {
  left: number
  top: number
  width: number
  height: number
  /** The edges of the terminal's grid. */
  gridLeft: number
  gridRight: number
  column: number
  row: number
}

/** Null while the cursor is scrolled out of view, or nothing is laid out. */
function cursorCell(paneId: string): CursorCell | null {
  const runtime = runtimes.get(paneId)
  const screen = runtime?.el.querySelector('.xterm-screen')?.getBoundingClientRect()
  // A screen without a size would give cells of 0 px, and everything would be placed on one point.
  if (!runtime || !screen?.width || !screen.height) return null
  const { buffer, cols, rows } = runtime.ctl.raw
  const { cursorX, cursorY, baseY, viewportY } = buffer.active
  // `cursorY` counts from `baseY`, but the view starts at `viewportY`. With `baseY` 100 and
  // `cursorY` 5, a view from 90 has the cursor in row 15; a view from 70 gives row 35, which is
  // outside a terminal of 24 rows.
  const row = cursorY + baseY - viewportY
  if (row < 0 || row >= rows) return null
  const pane = runtime.el.getBoundingClientRect()
  // May be fractions of a pixel; rounding here would add up to a visible shift over many columns.
  const [width, height] = [screen.width / cols, screen.height / rows]
  const gridLeft = screen.left - pane.left
  return {
    left: gridLeft + cursorX * width,
    top: screen.top - pane.top + row * height,
    width,
    height,
    gridLeft,
    gridRight: screen.right - pane.left,
    column: cursorX,
    row,
  }
}

/** The area from the start of the word to the cursor, over all its rows. */
function anchorOf(cell: CursorCell, cols: number, word: string): Anchor {
  const { col, rowsUp } = wordStart(cell.column, cols, terminalCellWidth(word))
  // Stops at the first visible row. If the word began two rows up but the cursor is in row 1, `up`
  // is 1: the area then starts at the left edge of the grid, as the visible part of the word does,
  // and is two rows high.
  const up = Math.min(rowsUp, cell.row)
  return {
    left: cell.gridLeft + (up === rowsUp ? col : 0) * cell.width,
    top: cell.top - up * cell.height,
    height: (up + 1) * cell.height,
  }
}

/**
 * Calls `update` now, and then at most once a frame when the cursor may have moved. Returns the function that stops it.
 */
function followTerminal(terminal: Terminal, element: HTMLElement, update: () => void): () => void {
  let frame: number | undefined
  const soon = (): void => {
    // While a frame is pending, `??=` requests no other, so a burst of events leads to one update.
    // The variable is cleared before `update`, so that events during it can request the next
    // frame.
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      update()
    })
  }
  // Watches the pane's element, whose size can change while the number of columns and rows stays
  // the same.
  const resized = new ResizeObserver(soon)
  resized.observe(element)
  const subscriptions = [
    terminal.onRender(soon),
    terminal.onScroll(soon),
    terminal.onResize(soon),
    terminal.onCursorMove(soon),
  ]
  // Called directly and not through `soon`, so that a layout effect has its element in place
  // before the first paint.
  update()
  return () => {
    // A frame left pending would run `update` after unmounting, when the refs it reads are null.
    if (frame !== undefined) cancelAnimationFrame(frame)
    resized.disconnect()
    for (const subscription of subscriptions) subscription.dispose()
  }
}
