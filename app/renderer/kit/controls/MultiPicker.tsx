import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { VirtualList } from '../screens/VirtualList.tsx'
import { Button } from './Button.tsx'
import { Checkbox } from './Checkbox.tsx'
import { type Option, rankOptions } from './options.ts'
import { SearchField } from './SearchField.tsx'

export interface MultiPickerProps {
  /** Undefined while they are loading. */
  options: readonly (Option & { detail?: string })[] | undefined
  values: readonly string[]
  /** Called with the values in the order of the options. */
  onValuesChange: (values: string[]) => void
  /** The id of the search field. */
  id?: string
  searchLabel?: string
  disabled?: boolean
  'aria-label': string
}

/** In pixels. */
const ROW_HEIGHT = 44
const INSET = 4

const NONE: never[] = []

/** A searchable list of checkboxes, for any number of options. */
export function MultiPicker({
  options: loaded,
  values,
  onValuesChange,
  id,
  searchLabel,
  disabled,
  ...list
}: MultiPickerProps) {
  const { t } = useTranslation('forms')
  const [query, setQuery] = useState('')
  const options = loaded ?? NONE
  const chosen = useMemo(() => new Set(values), [values])
  const shown = useMemo(() => rankOptions(options, query), [options, query])
  const areAllChosen = shown.length > 0 && shown.every(({ value }) => chosen.has(value))
  const searchName = searchLabel ?? t('multi.search')

  function set(changed: readonly Option[], isChosen: boolean) {
    const changedValues = new Set(changed.map(({ value }) => value))
    const next = isChosen ? chosen.union(changedValues) : chosen.difference(changedValues)
    onValuesChange(options.map(({ value }) => value).filter((value) => next.has(value)))
  }

  return (
    <div className="flex flex-col gap-2">
      <div className="flex gap-2">
        <SearchField
          id={id}
          aria-label={searchName}
          placeholder={searchName}
          value={query}
          onChange={setQuery}
          className="flex-1"
        />
        <Button variant="text" disabled={disabled || shown.length === 0} onClick={() => set(shown, !areAllChosen)}>
          {t(areAllChosen ? 'multi.clearShown' : 'multi.selectShown')}
        </Button>
      </div>
      <VirtualList
        {...list}
        role="group"
        // Shorter in a low window, so that the form around it does not have to scroll too. A search does not change the
        // height, or everything would move while one types.
        className="h-auto max-h-[clamp(5.75rem,100vh-34rem,24rem)] rounded-md border"
        style={{
          minHeight: `min(${options.length * ROW_HEIGHT + 2 * INSET}px, clamp(5.75rem, 100vh - 34rem, 24rem))`,
        }}
        inset={INSET}
        items={shown}
        estimateSize={ROW_HEIGHT}
        loading={!loaded}
        empty={<p className="p-3 text-center text-muted">{t('multi.empty')}</p>}
        renderItem={(option) => (
          <label className="relative flex items-center gap-2.5 px-3 py-1 hover:bg-hover">
            <Checkbox
              aria-label={option.label}
              disabled={disabled}
              checked={chosen.has(option.value)}
              onCheckedChange={(isChosen) => set([option], isChosen)}
            />
            <span className="flex min-w-0 flex-col">
              <span className="truncate">{option.label}</span>
              {option.detail && <span className="truncate font-mono text-sm text-muted">{option.detail}</span>}
            </span>
          </label>
        )}
      />
    </div>
  )
}
