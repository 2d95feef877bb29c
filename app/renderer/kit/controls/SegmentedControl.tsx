/*
 * Shows a few options as a row of radio buttons, of which one is chosen. A click reports its
 * option directly, while a key is first turned into a position among the enabled options, which
 * then gets both the selection and the focus. The selection itself is kept by the caller.
 */
import type { AriaAttributes, KeyboardEvent } from 'react'
import type { ShownOption } from './options.ts'

export interface SegmentedControlProps<Value extends string> extends AriaAttributes {
  value: Value | undefined
  options: readonly ShownOption<Value>[]
  onChange: (value: Value) => void
}

export function SegmentedControl<Value extends string>(props: SegmentedControlProps<Value>) {
  const { value, options, onChange, ...aria } = props
  const enabled = options.filter(({ disabled }) => !disabled)
  // This is -1 if the value is unknown or belongs to a disabled option.
  const current = enabled.findIndex((option) => option.value === value)
  // If nothing is selected, the first option must still be reachable with Tab.
  const tabStop = enabled[Math.max(current, 0)]

  function onKeyDown(event: KeyboardEvent) {
    const target = positionAfter(event.key, current, enabled.length)
    const option = enabled[target]
    // Other keys give -1, and without enabled options the remainder is NaN, so neither finds an
    // option and the key keeps its usual effect.
    if (!option) return
    event.preventDefault()
    onChange(option.value)
    // The selector skips disabled buttons, so its positions match those in `enabled`.
    event.currentTarget.querySelectorAll<HTMLElement>('button:enabled')[target]?.focus()
  }

  return (
    <div
      role="radiogroup"
      {...aria}
      className="inline-flex w-fit max-w-full flex-wrap rounded-md bg-hover p-0.5"
      onKeyDown={onKeyDown}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={option === tabStop ? 0 : -1}
          disabled={option.disabled}
          className="h-control-sm rounded-sm border border-transparent px-2.5 text-sm font-medium whitespace-nowrap text-muted -outline-offset-1 enabled:hover:text-text disabled:cursor-not-allowed disabled:opacity-50 aria-checked:border-control aria-checked:bg-surface aria-checked:text-text aria-checked:shadow-control dark:aria-checked:bg-surface-alt"
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  )
}

/** -1 for any other key. */
function positionAfter(key: string, current: number, count: number): number {
  if (key === 'ArrowRight' || key === 'ArrowDown') return (current + 1) % count
  // Adding `count` avoids a negative remainder: with three options, 0 leads to 2. With nothing
  // selected, -1 leads to 1.
  if (key === 'ArrowLeft' || key === 'ArrowUp') return (current - 1 + count) % count
  if (key === 'Home') return 0
  return key === 'End' ? count - 1 : -1
}
