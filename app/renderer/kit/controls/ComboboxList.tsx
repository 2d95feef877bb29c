/*
 * Filters options by a typed query and lets the keyboard or the pointer pick one. The focus stays
 * in the search field throughout: the highlighted option is announced through
 * `aria-activedescendant`, and pressing the mouse on the list does not take the focus. The query
 * determines `found`, which feeds the highlight and the virtual list alike, so an index means the
 * same row in both. Enter and a click both end in `onChoose`; closing is up to the caller.
 */
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../commands/accelerators.ts'
import { optionId, useHighlight } from './highlight.ts'
import { CheckIcon, SearchIcon } from '../icons.tsx'
import { type Option, rankOptions } from './options.ts'
import { entryClass } from '../styles.ts'
import { VirtualList, type VirtualListHandle } from '../screens/VirtualList.tsx'

interface ComboboxListProps<Item extends Option> {
  label: string
  options: readonly Item[]
  chosen: Item | undefined
  onChoose: (option: Item) => void
}

export function ComboboxList<Item extends Option>({ label, options, chosen, onChoose }: ComboboxListProps<Item>) {
  const { t } = useTranslation('forms')
  // Ties the field to the list and, through `optionId`, to the highlighted row, so that several
  // pickers on a page do not clash.
  const id = useId()
  const list = useRef<VirtualListHandle>(null)
  const [query, setQuery] = useState('')
  const found = useMemo(() => rankOptions(options, query), [options, query])
  // Computed once on mount, so that the effect below does not scroll back when the options or the
  // choice change later. `indexOf` compares by identity, so `chosen` has to be an element of
  // `options`; the third option gives 2.
  const [start] = useState(() => (chosen ? options.indexOf(chosen) : 0))
  const highlight = useHighlight({
    items: found,
    keyOf: ({ value }) => value,
    // Looks an option up by its value, as its position shifts with each query. Gives -1 once the
    // query has filtered it out.
    indexOf: (key) => found.findIndex(({ value }) => value === key),
    initial: chosen?.value,
  })
  useEffect(() => list.current?.scrollToIndex(start), [start])

  function onKeyDown(event: KeyboardEvent) {
    // While an input method composes text, Enter and the arrows belong to it. With nothing found
    // there is nothing to move to or choose.
    if (isComposing(event.nativeEvent) || found.length === 0) return
    // `step` moves the highlight and returns the index to scroll to; a virtual list may not have
    // rendered that row yet.
    if (event.key === 'ArrowDown') list.current?.scrollToIndex(highlight.step(1))
    else if (event.key === 'ArrowUp') list.current?.scrollToIndex(highlight.step(-1))
    else if (event.key !== 'Enter') return
    else if (highlight.item) onChoose(highlight.item)
    // Reached for the two arrows and Enter alone. Without it the arrows would also move the caret
    // in the query; other keys have returned above and keep typing.
    event.preventDefault()
  }

  return (
    <>
      <div className="flex items-center gap-2 border-b px-3">
        <SearchIcon className="size-3.5 text-subtle" />
        <input
          role="combobox"
          aria-expanded
          aria-controls={id}
          aria-autocomplete="list"
          aria-activedescendant={highlight.item && optionId(id, highlight.item.value)}
          aria-label={t('picker.search')}
          placeholder={t('picker.search')}
          autoComplete="off"
          spellCheck={false}
          value={query}
          className="h-row min-w-0 flex-1 outline-none"
          onChange={({ target }) => {
            setQuery(target.value)
            // A new query reorders the rows, so the old highlight is dropped and the list goes
            // back to its top.
            highlight.reset()
            list.current?.scrollToIndex(0)
          }}
          onKeyDown={onKeyDown}
        />
      </div>
      <VirtualList
        ref={list}
        id={id}
        role="listbox"
        aria-label={label}
        className="h-auto max-h-64 px-1"
        inset={4}
        onMouseDown={(event) => event.preventDefault()}
        items={found}
        estimateSize={28}
        empty={<p className="px-2 py-3 text-center text-muted">{t('picker.empty')}</p>}
        renderItem={(option, index) => (
          <div
            id={optionId(id, option.value)}
            role="option"
            aria-selected={index === highlight.index}
            aria-posinset={index + 1}
            aria-setsize={found.length}
            data-highlighted={index === highlight.index || undefined}
            className={entryClass}
            onPointerMove={() => highlight.set(option)}
            onClick={() => onChoose(option)}
          >
            <span className="flex-1 truncate">{option.label}</span>
            {option.value === chosen?.value && <CheckIcon className="size-3.5 text-primary" />}
          </div>
        )}
      />
    </>
  )
}
