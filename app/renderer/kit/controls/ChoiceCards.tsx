/*
 * Shows a controlled radio group as a column of cards. Radix handles the roles, the arrow keys and
 * the checked state, which it derives from `value`, while each card reports its own value when it
 * gets the focus or a click. The parent has to store that value for the selection to move.
 */
import { RadioGroup } from 'radix-ui'
import type { ReactNode } from 'react'

interface ChoiceCard<Value extends string> {
  value: Value
  title: ReactNode
  aside?: ReactNode
  description?: ReactNode
  disabled?: boolean
}

export interface ChoiceCardsProps<Value extends string> {
  value: Value
  /**
   * Can be called twice for one click, by the focus and by the click, and also with the value that
   * is already selected, so it should be harmless to repeat.
   */
  onValueChange: (value: Value) => void
  options: readonly ChoiceCard<Value>[]
  'aria-label': string
  id?: string
  /**
   * Disables the whole group, whereas `disabled` on an option blocks that card alone.
   */
  disabled?: boolean
}

/** A radio group for a few options that each need a sentence. Moving the focus selects. */
export function ChoiceCards<Value extends string>({ onValueChange, options, ...group }: ChoiceCardsProps<Value>) {
  // `group` no longer contains `onValueChange`, so Radix does not report changes on its own in
  // addition to the cards.
  return (
    <RadioGroup.Root {...group} className="flex flex-col gap-2">
      {options.map(({ value, title, aside, description, disabled }) => (
        <RadioGroup.Item
          key={value}
          value={value}
          disabled={disabled}
          onFocus={() => onValueChange(value)}
          onClick={() => onValueChange(value)}
          className="group flex items-start gap-3 rounded-lg border bg-surface px-3 py-2.5 text-left enabled:hover:bg-surface-hover disabled:cursor-not-allowed disabled:not-aria-checked:opacity-50 aria-checked:border-primary aria-checked:bg-primary-surface!"
        >
          <span className="mt-0.5 grid size-4 shrink-0 place-content-center rounded-full border border-border group-aria-checked:border-primary">
            <RadioGroup.Indicator className="size-2 rounded-full bg-primary" />
          </span>
          <span className="flex min-w-0 flex-1 flex-col gap-0.5">
            <span className="flex items-baseline justify-between gap-2 font-medium">
              {title}
              {aside}
            </span>
            {description && <span className="text-sm text-muted">{description}</span>}
          </span>
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  )
}
