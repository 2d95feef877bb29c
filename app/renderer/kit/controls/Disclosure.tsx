/*
 * Shows a titled button that opens and closes the content below it. It works by itself from
 * `defaultOpen`, or follows the parent when `open` is given. Closing unmounts the children, so
 * state held inside them is lost, but the wrapper stays for `aria-controls` to point to.
 */
import { type ReactNode, useId, useState } from 'react'
import { Button } from './Button.tsx'
import { ChevronIcon } from '../icons.tsx'

export interface DisclosureProps {
  title: ReactNode
  defaultOpen?: boolean
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** Mounted only while open. */
  children: ReactNode
}

export function Disclosure({ title, defaultOpen = false, open, onOpenChange, children }: DisclosureProps) {
  const id = useId()
  const [isOpenByItself, setOpen] = useState(defaultOpen)
  // An `open` of false also wins; only undefined hands control to the state here.
  const isOpen = open ?? isOpenByItself
  return (
    <div className="flex flex-col gap-2">
      <Button
        variant="text"
        size="inline"
        align="start"
        aria-expanded={isOpen}
        aria-controls={id}
        onClick={() => {
          // Also set when the parent is in control, where it has no visible effect.
          setOpen(!isOpen)
          onOpenChange?.(!isOpen)
        }}
      >
        <ChevronIcon direction={isOpen ? 'down' : 'right'} className="size-3.5 text-muted" />
        {title}
      </Button>
      <div id={id} hidden={!isOpen} className="flex flex-col gap-3 pl-5">
        {isOpen && children}
      </div>
    </div>
  )
}
