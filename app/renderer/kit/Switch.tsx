/*
 * Styles the Radix switch as a controlled input: the caller owns `checked` and has to update it
 * from `onCheckedChange`, or the switch does not move. The colours and the thumb's position follow
 * the `aria-checked` that Radix sets on the root.
 */
import { Switch as Primitive } from 'radix-ui'
import type { AriaAttributes } from 'react'

export interface SwitchProps extends AriaAttributes {
  checked: boolean
  onCheckedChange: (checked: boolean) => void
  id?: string
  disabled?: boolean
}

export function Switch(props: SwitchProps) {
  return (
    <Primitive.Root
      {...props}
      className="group flex h-4.5 w-8 shrink-0 items-center rounded-full bg-border p-0.5 transition-colors disabled:cursor-not-allowed disabled:opacity-50 aria-checked:bg-primary"
    >
      <Primitive.Thumb className="size-3.5 rounded-full bg-surface transition-transform group-aria-checked:translate-x-3.5 group-aria-checked:bg-on-primary" />
    </Primitive.Root>
  )
}
