/*
 * Shows a short text beside its child after a delay of 400 ms. Radix reports when it should open
 * or close, and the state here follows, unless the tooltip is disabled.
 */
import { Tooltip as Primitive } from 'radix-ui'
import { type ReactElement, type ReactNode, useState } from 'react'
import { FLOATING_OFFSETS } from '../styles.ts'

export interface TooltipProps {
  content: ReactNode
  children: ReactElement
  side?: Primitive.TooltipContentProps['side']
  disabled?: boolean
}

/** One for the whole window, so that moving from one tooltip to the next needs no second delay. */
export const TooltipProvider = Primitive.Provider

export function Tooltip({ content, children, side = 'top', disabled = false }: TooltipProps) {
  const [isWanted, setWanted] = useState(false)
  // Reset while rendering, so that a disabled tooltip is not shown even briefly, nor reappears by
  // itself once enabled again. Without the check of `isWanted`, this would render forever.
  if (disabled && isWanted) setWanted(false)
  return (
    <Primitive.Root open={isWanted} onOpenChange={setWanted} delayDuration={400} disableHoverableContent>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          {...FLOATING_OFFSETS}
          side={side}
          className="z-floating max-w-80 rounded-md bg-text px-2 py-1 text-sm text-background"
        >
          {content}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
