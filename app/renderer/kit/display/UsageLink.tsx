import type { ReactNode } from 'react'
import { Button } from '../controls/Button.tsx'
import { ChevronIcon } from '../icons.tsx'

/** A list item with a link to something that uses the shown record. */
export function UsageLink({ children, onClick }: { children: ReactNode; onClick: () => void }) {
  return (
    <li className="flex flex-col">
      <Button variant="text" size="inline" align="between" className="text-primary" onClick={onClick}>
        <span className="truncate">{children}</span>
        <ChevronIcon className="size-3.5" />
      </Button>
    </li>
  )
}
