/*
 * Draws an on/off switch in two forms that share their looks: one is a real control that can be
 * focused, the other is for pointers only and sits inside a list option. Both leave the state to
 * the caller and take their colours from `aria-checked`.
 */
import { Switch as Primitive } from 'radix-ui'
import type { AriaAttributes } from 'react'
import { cn } from '../cn.ts'
import { PointerButton } from './PointerButton.tsx'

export interface SwitchProps extends AriaAttributes {
  checked: boolean
  onCheckedChange: (checked: boolean) => void
  id?: string
  disabled?: boolean
}

export function Switch(props: SwitchProps) {
  return (
    <Primitive.Root {...props} className={trackClass}>
      <Primitive.Thumb className={thumbClass} />
    </Primitive.Root>
  )
}

/**
 * A switch inside an option of a list, like `PointerButton`: it cannot be focused, and its clicks do not reach the row.
 */
export function PointerSwitch({ label, checked, onToggle }: { label: string; checked: boolean; onToggle: () => void }) {
  // Here `aria-checked` is on the outer element, not on the track, so the track needs the
  // additional `group-aria-checked` classes to be coloured.
  return (
    <PointerButton
      role="switch"
      label={label}
      aria-checked={checked}
      className="group h-control w-10"
      onClick={onToggle}
    >
      <span className={cn(trackClass, 'group-aria-checked:border-primary group-aria-checked:bg-primary')}>
        <span className={thumbClass} />
      </span>
    </PointerButton>
  )
}

/**
 * The track is a `group`, so that the thumb inside can follow its state.
 */
const trackClass =
  'group flex h-4.5 w-8 shrink-0 items-center rounded-full border border-border px-px transition-colors disabled:cursor-not-allowed disabled:opacity-50 aria-checked:border-primary aria-checked:bg-primary'
const thumbClass =
  'size-3.5 scale-75 rounded-full bg-border transition-transform group-aria-checked:translate-x-3.5 group-aria-checked:scale-100 group-aria-checked:bg-on-primary'
