import { EmptyState } from '../display/EmptyState.tsx'

export interface EmptyDetailProps {
  /** The accessible name of the pane. */
  label: string
  /** What to do first, or how many rows are selected. */
  title: string
  description: string
}

/** The detail pane of a list unless exactly one row is selected. */
export function EmptyDetail({ label, title, description }: EmptyDetailProps) {
  return (
    <aside aria-label={label} className="flex flex-1 flex-col">
      <EmptyState title={title} description={description} />
    </aside>
  )
}
