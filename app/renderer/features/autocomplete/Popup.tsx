/*
 * Lists the suggestions for one pane, with a card that describes the selected or first item. Items
 * and selection come from the suggestions store, and a layout effect measures the popup and the
 * cursor, lets `placePopup` choose the place and writes it to the style. Choosing an item with the
 * mouse goes to the add-on, which hands it to the pane's completer. The popup stays invisible
 * until it has been placed once.
 */
import { type MouseEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  BranchIcon,
  FlagIcon,
  FolderIcon,
  HistoryIcon,
  PromptIcon,
  ServiceIcon,
  SnippetsIcon,
  SparkleIcon,
  SubcommandIcon,
  ValueIcon,
  VariableIcon,
} from '../../kit/icons.tsx'
import { runtimes } from '../../workspace/runtime/runtimes.ts'
import { acceptSuggestion } from './addon.ts'
import { anchorOf, cursorCell, followTerminal } from './cursor.ts'
import { placePopup, sideOf } from './placement.ts'
import { type Suggestion, suggestionsOf, useSuggestions } from './state.ts'

/** In rem. */
const MAX_HEIGHT = 14
/**
 * In rem, like the card's width below, so both grow with the root font size.
 */
const MAX_WIDTH = 28
const CARD_WIDTH = 18
/**
 * Shared, so that the selector returns the same array each time while nothing is shown.
 */
const NONE: readonly Suggestion[] = []

/**
 * A new suggestion kind does not compile until it has an icon here.
 */
const KIND_ICONS = {
  command: PromptIcon,
  subcommand: SubcommandIcon,
  flag: FlagIcon,
  path: FolderIcon,
  branch: BranchIcon,
  service: ServiceIcon,
  value: ValueIcon,
  variable: VariableIcon,
  history: HistoryIcon,
  snippet: SnippetsIcon,
  ai: SparkleIcon,
} satisfies Record<Suggestion['kind'], unknown>

/** The suggestions below the word that they complete. The focus stays in the terminal. */
export function Popup({ paneId }: { paneId: string }) {
  const { t } = useTranslation('terminal')
  const items = useSuggestions(({ shown }) => shown?.items ?? NONE)
  const index = useSuggestions(({ shown }) => shown?.index ?? -1)
  const hasGhost = useSuggestions(({ shown }) => (shown?.ghost ?? null) !== null)
  const popup = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const [side, setSide] = useState<'left' | 'right' | null>(null)
  // An index of -1 falls back to the first item, so the card can describe it before anything is
  // selected.
  const described = items[Math.max(index, 0)]

  // New items set this up again, since another number of options means another height, which the
  // terminal does not report.
  useLayoutEffect(() => {
    const runtime = runtimes.get(paneId)
    if (!runtime) return undefined
    const { ctl, el } = runtime
    return followTerminal(ctl.raw, el, () => {
      const { style, offsetWidth, offsetHeight } = popup.current!
      const { clientHeight, scrollHeight } = list.current!
      // Read at each update, so a changed root font size counts from the next placement on.
      const rem = parseFloat(getComputedStyle(document.documentElement).fontSize) || 16
      const pane = { width: el.clientWidth, height: el.clientHeight }
      const cell = cursorCell(paneId)
      // Fetched at the time of placement, which keeps the query out of what renders this
      // component. Without suggestions, the word is empty.
      const { query = '', tokenStart = 0 } = suggestionsOf(paneId) ?? {}
      const word = query.slice(tokenStart)
      // Without a visible cursor, the popup is anchored to the lower left corner of the pane, with
      // no height.
      const anchor = cell ? anchorOf(cell, ctl.raw.cols, word) : { left: 0, top: pane.height, height: 0 }
      // The height with all suggestions, so that the side does not depend on how many are visible.
      const size = { width: Math.min(offsetWidth, MAX_WIDTH * rem), height: offsetHeight - clientHeight + scrollHeight }
      // The size covers the list at its full length: a popup of 150 px whose list shows 100 of 300
      // px counts as 350 px high.
      const { left, top, maxHeight, maxWidth } = placePopup(anchor, pane, size, MAX_HEIGHT * rem)
      Object.assign(style, {
        left: `${left}px`,
        top: `${top}px`,
        maxHeight: `${maxHeight}px`,
        maxWidth: `${Math.min(maxWidth, MAX_WIDTH * rem)}px`,
        visibility: 'visible',
      })
      // The card's side depends on the room beside the popup, so it is found after the popup's own
      // place. No card is drawn while it is null.
      setSide(sideOf(left, Math.min(size.width, maxWidth), pane.width, CARD_WIDTH * rem))
    })
  }, [paneId, items])

  // Follows the selection by keyboard, which can move past the visible part of the list. An index
  // of -1 matches no child.
  useLayoutEffect(() => {
    list.current!.children[index]?.scrollIntoView({ block: 'nearest' })
  }, [index])

  function accept(event: MouseEvent, item: Suggestion): void {
    // Keeps the focus in the terminal.
    event.preventDefault()
    // Only the main button accepts. This happens on mouse down, the event whose default action
    // would move the focus.
    if (event.button === 0) acceptSuggestion(paneId, item)
  }

  // The list alone may shrink and scroll (`min-h-0`), while the hint keeps its height
  // (`shrink-0`). The card is a child of the popup, so it moves along with it.
  return (
    <div
      ref={popup}
      className="invisible absolute flex w-max min-w-48 flex-col rounded-lg border bg-raised p-1 shadow-floating"
    >
      <div ref={list} role="listbox" aria-label={t('autocomplete.label')} className="min-h-0 overflow-y-auto">
        {items.map((item, at) => (
          <Option key={item.line} item={item} isSelected={at === index} onMouseDown={(event) => accept(event, item)} />
        ))}
      </div>
      <p className="shrink-0 truncate px-2 pt-1 text-xs text-subtle">
        {t(hasGhost ? 'autocomplete.hintGhost' : 'autocomplete.hint')}
      </p>
      {side && (described?.description || described?.detail) && <Details item={described} side={side} />}
    </div>
  )
}

interface OptionProps {
  item: Suggestion
  isSelected: boolean
  onMouseDown: (event: MouseEvent) => void
}

function Option({ item: { kind, label, description }, isSelected, onMouseDown }: OptionProps) {
  const { t } = useTranslation('terminal')
  const Icon = KIND_ICONS[kind]
  return (
    <div
      role="option"
      aria-selected={isSelected}
      onMouseDown={onMouseDown}
      className="flex h-control-sm items-center gap-2 rounded-md px-2 hover:bg-hover aria-selected:bg-primary-surface aria-selected:text-primary"
    >
      <Icon className="size-3.5 shrink-0" />
      {kind === 'ai' ? (
        <span className="truncate">{t('autocomplete.askAi', { text: label })}</span>
      ) : (
        <span className="max-w-full shrink-0 truncate font-mono">{label}</span>
      )}
      <span className="min-w-0 flex-1 truncate text-sm text-muted">{description}</span>
      <span className="text-xs text-subtle uppercase">{t(`autocomplete.kinds.${kind}`)}</span>
    </div>
  )
}

/**
 * The longer `detail.text` replaces the description if there is one; usage and argument are left
 * out when missing.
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
