/*
 * Shows a button that opens a short list and reports the chosen option. Radix works with string
 * keys, so each option is given one by `keyOf`, and `choose` finds the option for a key again
 * before the caller hears of it. The caller keeps the value, while the component keeps only
 * whether the list is open.
 */
import { Select as Primitive } from 'radix-ui'
import { useRef, useState } from 'react'
import { cn } from '../cn.ts'
import { useFieldControl } from './field-context.ts'
import { CheckIcon, ChevronIcon } from '../icons.tsx'
import { keepFocus } from '../layers/focus.ts'
import { moveInMenu } from '../layers/menu-keys.ts'
import { ReturnFocus } from '../layers/ReturnFocus.tsx'
import type { Option, PickerProps, ShownOption } from './options.ts'
import { FLOATING_OFFSETS, entryClass, floatingClass, pickerClass, pickerListClass } from '../styles.ts'

export interface SelectProps<Value extends string> extends PickerProps<Value> {
  options: readonly ShownOption<Value>[]
}

/** For a few options. Use `Combobox` if there may be many. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { value, onValueChange, options, placeholder, invalid, disabled, className, ...rest } = props
  // Spread after `rest` on the button, so that the state of a surrounding field is combined with
  // the control's own instead of being overwritten by it.
  const control = useFieldControl({ invalid })
  // Stays undefined for a value that is not among the options. The button then shows the
  // placeholder, and no entry has a check mark.
  const chosen = options.find((option) => option.value === value)
  const [isOpen, setOpen] = useState(false)
  const trigger = useRef<HTMLButtonElement>(null)

  function choose(key: string) {
    // The key is looked up instead of cut apart, which gives back the typed value and ignores a
    // key that no option has.
    const option = options.find((candidate) => keyOf(candidate) === key)
    if (option) onValueChange(option.value)
  }

  // The root gets an empty string only if nothing is chosen. An option whose value is empty has
  // the key "=", so it still counts as a selection and its label is shown.
  return (
    <Primitive.Root
      value={chosen ? keyOf(chosen) : ''}
      onValueChange={choose}
      disabled={disabled}
      onOpenChange={setOpen}
    >
      {/* The content is always mounted. */}
      {isOpen && <ReturnFocus to={() => [trigger.current]} />}
      <Primitive.Trigger ref={trigger} {...rest} {...control} className={cn(pickerClass, className)}>
        <span className={cn('flex-1 truncate', !chosen && 'text-subtle')}>
          <Primitive.Value placeholder={placeholder}>{chosen?.label}</Primitive.Value>
        </span>
        <ChevronIcon direction="down" className="size-3.5 text-muted" />
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          position="popper"
          {...FLOATING_OFFSETS}
          className={cn(floatingClass, pickerListClass)}
          onCloseAutoFocus={keepFocus}
          onKeyDownCapture={moveInMenu}
          // Else the rest of this key press would open the list again, since its button has the focus by then.
          onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
        >
          <Primitive.Viewport className="p-1">
            {options.map((option) => (
              <Primitive.Item
                key={option.value}
                value={keyOf(option)}
                disabled={option.disabled}
                className={cn(entryClass, 'justify-between data-disabled:opacity-50')}
              >
                <Primitive.ItemText>{option.label}</Primitive.ItemText>
                <CheckIcon className={cn('size-3.5 text-primary', option !== chosen && 'invisible')} />
              </Primitive.Item>
            ))}
          </Primitive.Viewport>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}

/** For the Radix component an empty value means no selection, but the option "None" may have one. */
const keyOf = ({ value }: Option): string => `=${value}`
