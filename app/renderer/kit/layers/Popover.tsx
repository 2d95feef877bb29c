import { Popover as Primitive } from 'radix-ui'
import { type ReactElement, type ReactNode, createContext, use } from 'react'
import { cn } from '../cn.ts'
import { isEscapeTaken } from './escape.ts'
import { keepFocus } from './focus.ts'
import { ReturnFocus } from './ReturnFocus.tsx'
import { FLOATING_OFFSETS, floatingClass } from '../styles.ts'

export interface PopoverProps extends Pick<Primitive.PopoverContentProps, 'align' | 'side'> {
  trigger: ReactElement
  children: ReactNode
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** Replaces the default padding. */
  className?: string
  contentProps?: Primitive.PopoverContentProps
}

/** The container for popovers, if not the body: behind the lock they would be hidden. */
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
          // An open dialog blocks scrolling outside itself, and this content is in a portal outside.
          onWheel={(event) => event.stopPropagation()}
          onCloseAutoFocus={keepFocus}
          {...contentProps}
        >
          <ReturnFocus />
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
