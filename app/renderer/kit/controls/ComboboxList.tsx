import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../commands/accelerators.ts'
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
  const id = useId()
  const list = useRef<VirtualListHandle>(null)
  const [query, setQuery] = useState('')
  const found = useMemo(() => rankOptions(options, query), [options, query])
  const [start] = useState(() => (chosen ? options.indexOf(chosen) : 0))
  const [highlight, setHighlight] = useState(start)
  useEffect(() => list.current?.scrollToIndex(start), [start])

  function moveTo(index: number) {
    setHighlight(index)
    list.current?.scrollToIndex(index)
  }

  function onKeyDown(event: KeyboardEvent) {
    const option = found[highlight]
    if (isComposing(event.nativeEvent) || found.length === 0) return
    if (event.key === 'ArrowDown') moveTo((highlight + 1) % found.length)
    else if (event.key === 'ArrowUp') moveTo((highlight + found.length - 1) % found.length)
    else if (event.key === 'Enter' && option) onChoose(option)
    else return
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
          aria-activedescendant={found[highlight] && `${id}-${highlight}`}
          aria-label={t('picker.search')}
          placeholder={t('picker.search')}
          autoComplete="off"
          spellCheck={false}
          value={query}
          className="h-row min-w-0 flex-1 outline-none"
          onChange={({ target }) => {
            setQuery(target.value)
            moveTo(0)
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
            id={`${id}-${index}`}
            role="option"
            aria-selected={index === highlight}
            aria-posinset={index + 1}
            aria-setsize={found.length}
            data-highlighted={index === highlight || undefined}
            className={entryClass}
            onPointerMove={() => setHighlight(index)}
            onClick={() => onChoose(option)}
          >
            <span className="flex-1 truncate">{option.label}</span>
            {option === chosen && <CheckIcon className="size-3.5 text-primary" />}
          </div>
        )}
      />
    </>
  )
}
