import { indexTexts, search } from '#core-model/text/search'
import { oncePerList } from '../../state/once-per-list.ts'

/** An option of a `Select`, `Combobox` or `SegmentedControl`. */
export interface Option<Value extends string = string> {
  value: Value
  label: string
  /** What the option is found by, too. */
  keywords?: readonly string[]
}

/** Where all options are visible, unavailable ones can be shown as disabled. */
export type ShownOption<Value extends string> = Option<Value> & { disabled?: boolean }

/** Common props of `Select` and `Combobox`. */
export interface PickerProps<Value extends string> {
  value: Value | undefined
  onValueChange: (value: Value) => void
  options: readonly Option<Value>[]
  placeholder?: string
  id?: string
  invalid?: boolean
  disabled?: boolean
  className?: string
  'aria-label'?: string
}

/** Best match first. Only if no label or keyword matches, options are found by the start of their value. */
export function rankOptions<Item extends SearchedOption>(options: readonly Item[], typed: string): readonly Item[] {
  const query = typed.trim()
  if (query === '') return options
  const { items } = search(query, options, indexOf(options))
  return items.length > 0 ? items : options.filter(({ value }) => value.toLowerCase().startsWith(query.toLowerCase()))
}

type SearchedOption = Option & { detail?: string }

const indexOf = oncePerList((options: readonly SearchedOption[]) =>
  indexTexts(options, ({ label, detail, keywords = [] }) => [label, detail, ...keywords]),
)
