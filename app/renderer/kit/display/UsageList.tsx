import { VirtualList } from '../screens/VirtualList.tsx'
import { HelpText } from './HelpText.tsx'
import { UsageLink } from './UsageLink.tsx'

export interface UsageListProps<Link> {
  links: readonly Link[]
  label: (link: Link) => string
  onOpen: (link: Link) => void
  empty: string
}

/** Links to everything that uses the shown record. Virtualized, because one key may serve thousands of hosts. */
export function UsageList<Link>({ links, label, onOpen, empty }: UsageListProps<Link>) {
  if (links.length === 0) return <HelpText>{empty}</HelpText>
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
