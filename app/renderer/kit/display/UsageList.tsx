import type { ReactNode } from 'react'
import { Button } from '../controls/Button.tsx'
import { ChevronIcon } from '../icons.tsx'
import { VirtualList } from '../screens/VirtualList.tsx'
import { HelpText } from './HelpText.tsx'

export interface UsageListProps<Link> {
  links: readonly Link[]
  label: (link: Link) => string
  onOpen: (link: Link) => void
  empty: string
}

/**
 * So many need no scrolling. A virtual list is laid out several times when it appears, here at each step of the cursor in
 * the list beside it.
 */
const FITTING_LINKS = 8

/** Links to everything that uses the shown record. Virtualized, because one key may serve thousands of hosts. */
export function UsageList<Link>({ links, label, onOpen, empty }: UsageListProps<Link>) {
  if (links.length === 0) return <HelpText>{empty}</HelpText>
  if (links.length <= FITTING_LINKS)
    return (
      <ul>
        {links.map((link, index) => (
          <UsageLink key={index} onClick={() => onOpen(link)}>
            {label(link)}
          </UsageLink>
        ))}
      </ul>
    )
  return (
    <VirtualList
      role="list"
      className="-mx-2 h-auto max-h-56 px-2"
      inset={3}
      items={links}
      estimateSize={28}
      renderItem={(link) => <UsageLink onClick={() => onOpen(link)}>{label(link)}</UsageLink>}
    />
  )
}

/** A list item with a link to something that uses the shown record. */
function UsageLink({ children, onClick }: { children: ReactNode; onClick: () => void }) {
  return (
    <li className="flex flex-col">
      <Button variant="text" size="inline" align="between" className="text-primary" onClick={onClick}>
        <span className="truncate">{children}</span>
        <ChevronIcon className="size-3.5" />
      </Button>
    </li>
  )
}
