/*
 * Shows a setting with a list of choices, as a segmented control if they are few and short and as
 * a drop-down otherwise. Both controls work with text, so values become strings on the way in and
 * are matched back to the typed option on the way out.
 */
import { useTranslation } from 'react-i18next'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { choiceRowClass } from '../../../kit/styles.ts'
import type { Choice } from '../presets.ts'
import { Row, type RowProps } from './Row.tsx'

/** The total length of labels up to which a segmented control leaves enough room for the row's text. */
const SEGMENT_CHARS = 36

export interface ChoiceRowProps<Value> extends RowProps {
  value: Value
  options: readonly Choice<Value>[]
  onChange: (value: Value) => unknown
  /** The text for a stored value that is not among the options. */
  formatCustom?: (value: Value) => string
}

export function ChoiceRow<Value extends string | number>(props: ChoiceRowProps<Value>) {
  const { value, options, onChange, formatCustom, ...row } = props
  const { t } = useTranslation()
  const isKnown = options.some((option) => option.value === value)
  // A stored value outside the options gets an entry of its own at the top, so that the control
  // can still show it.
  const custom = isKnown
    ? []
    : [{ value, label: formatCustom?.(value) ?? t('choice.custom', { value: String(value) }) }]
  const control = {
    'aria-label': row.label,
    value: String(value),
    options: [...custom, ...options].map((option) => ({ ...option, value: String(option.value) })),
  }

  function choose(text: string) {
    // Searches the real options only, so picking the custom entry saves nothing.
    const chosen = options.find((option) => String(option.value) === text)
    if (chosen) onChange(chosen.value)
  }

  return (
    <Row {...row} className={choiceRowClass}>
      {isKnown && fitsSegmented(options) ? (
        <SegmentedControl {...control} onChange={choose} />
      ) : (
        <Select {...control} onValueChange={choose} className="w-auto max-w-full min-w-36" />
      )}
    </Row>
  )
}

/**
 * The labels share the length equally: two may have up to 18 characters each, three up to 12.
 */
const fitsSegmented = (options: readonly Choice<unknown>[]): boolean =>
  (options.length === 2 || options.length === 3) &&
  options.every(({ label }) => label.length <= SEGMENT_CHARS / options.length)
