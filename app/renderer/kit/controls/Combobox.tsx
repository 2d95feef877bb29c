/*
 * Shows the chosen option on a button that opens a popover with a searchable list. The caller owns
 * the value; the only state here is whether the popover is open. A choice travels from
 * `ComboboxList` through `onChoose`, which closes the popover and then reports the option's value.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../cn.ts'
import { ComboboxList } from './ComboboxList.tsx'
import { useFieldControl } from './field-context.ts'
import { ChevronIcon } from '../icons.tsx'
import type { PickerProps } from './options.ts'
import { Popover } from '../layers/Popover.tsx'
import { invalidClass, pickerClass, pickerListClass } from '../styles.ts'

export interface ComboboxProps<Value extends string> extends PickerProps<Value> {
  icon?: ReactNode
  /** Hides the label in a narrow layout, such as "@max-md:hidden". The label is then also the tooltip. */
  foldClassName?: string
}

/** A picker with a search, for any number of options. */
export function Combobox<Value extends string>(props: ComboboxProps<Value>) {
  // What remains in `trigger` goes to the button. The attributes from the field are spread after
  // it, so they win where both set the same one.
  const { value, onValueChange, options, placeholder, invalid, icon, foldClassName, className, ...trigger } = props
  const { t } = useTranslation('forms')
  const [isOpen, setOpen] = useState(false)
  const control = useFieldControl({ invalid })
  // Undefined while no option has this value, for example before the options are loaded. The
  // button then shows the placeholder in a subtler colour, and the list starts without a checked
  // entry.
  const chosen = options.find((option) => option.value === value)
  const text = chosen?.label ?? placeholder ?? t('picker.choose')
  // Names both the popover and the list in it, so it needs a fallback when the picker has no
  // `aria-label`.
  const listLabel = props['aria-label'] ?? t('picker.choose')
  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      className={cn(pickerListClass, 'flex w-64 flex-col')}
      contentProps={{ 'aria-label': listLabel }}
      trigger={
        <button
          type="button"
          role="combobox"
          aria-haspopup="listbox"
          aria-expanded={isOpen}
          title={foldClassName ? text : undefined}
          {...trigger}
          {...control}
          className={cn(pickerClass, invalidClass, className)}
          onKeyDown={(event) => {
            // Enter and Space already press the button; the down arrow is added because people
            // expect it of a select.
            if (event.key !== 'ArrowDown') return
            // Keeps the arrow key from scrolling the page behind the popover.
            event.preventDefault()
            setOpen(true)
          }}
        >
          {icon}
          <span className={cn('flex-1 truncate', !chosen && 'text-subtle', foldClassName)}>{text}</span>
          <ChevronIcon direction="down" className={cn('size-3.5 text-muted', foldClassName)} />
        </button>
      }
    >
      <ComboboxList
        label={listLabel}
        options={options}
        chosen={chosen}
        onChoose={(option) => {
          setOpen(false)
          onValueChange(option.value)
        }}
      />
    </Popover>
  )
}
