/** An option of a `Select`, `Combobox` or `SegmentedControl`. */
export interface Option<Value extends string = string> {
  value: Value
  label: string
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

/**
 * The options that match the typed text, ordered by quality: label starts with it, label contains it, label contains
 * its letters in order, value starts with it. Values match only by their start, because an id contains almost any few
 * letters.
 */
export function rankOptions<Item extends Option>(options: readonly Item[], typed: string): readonly Item[] {
  const query = typed.trim().toLowerCase()
  if (query === '') return options
  const letters = Array.from(query.replaceAll(' ', ''))
  const ranks = Object.groupBy(options, (option) => {
    const label = option.label.toLowerCase()
    if (label.includes(query)) return label.startsWith(query) ? 'start' : 'inside'
    if (holdsInOrder(label, letters)) return 'letters'
    return option.value.toLowerCase().startsWith(query) ? 'value' : 'none'
  })
  return [ranks.start, ranks.inside, ranks.letters, ranks.value].flatMap((rank) => rank ?? [])
}

function holdsInOrder(text: string, letters: readonly string[]): boolean {
  let next = 0
  return letters.every((letter) => (next = text.indexOf(letter, next) + 1) > 0)
}
