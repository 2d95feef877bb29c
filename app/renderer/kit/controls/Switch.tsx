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
      className="group flex h-4.5 w-8 shrink-0 items-center rounded-full border border-border px-px transition-colors disabled:cursor-not-allowed disabled:opacity-50 aria-checked:border-primary aria-checked:bg-primary"
    >
      <Primitive.Thumb className="size-3.5 scale-75 rounded-full bg-border transition-transform group-aria-checked:translate-x-3.5 group-aria-checked:scale-100 group-aria-checked:bg-on-primary" />
    </Primitive.Root>
  )
}
