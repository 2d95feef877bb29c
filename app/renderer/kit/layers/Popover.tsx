import { Popover as Primitive } from 'radix-ui'
import { type ReactElement, type ReactNode, createContext, use } from 'react'
import { cn } from '../cn.ts'
import { isEscapeTaken } from './escape.ts'
import { FLOATING_OFFSETS, floatingClass } from '../styles.ts'

export interface PopoverProps extends Pick<Primitive.PopoverContentProps, 'align' | 'side'> {
  trigger: ReactElement
  children: ReactNode
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** In place of the inner padding. */
  className?: string
  contentProps?: Primitive.PopoverContentProps
}

/** Where popovers are drawn, if not in the body: behind the lock they would be hidden. */
export const PopoverHome = createContext<Element | null>(null)

export function Popover(props: PopoverProps) {
  const { trigger, children, open, onOpenChange, align = 'start', side, className = 'p-3', contentProps } = props
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>
      <Primitive.Portal container={use(PopoverHome)}>
        <Primitive.Content
          {...FLOATING_OFFSETS}
          align={align}
          side={side}
          className={cn(floatingClass, className)}
          onEscapeKeyDown={(event) => isEscapeTaken(event) && event.preventDefault()}
          // A dialog lets nothing outside itself scroll, and this content lies outside it.
          onWheel={(event) => event.stopPropagation()}
          {...contentProps}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
