/*
 * Centres a title in all the space its container gives, with icon, description and action drawn
 * only if given. An `svg` directly inside the icon's box gets its size and stroke width here.
 */
import type { ReactNode } from 'react'

export interface EmptyStateProps {
  title: ReactNode
  description?: ReactNode
  action?: ReactNode
  icon?: ReactNode
}

export function EmptyState({ title, description, action, icon }: EmptyStateProps) {
  return (
    <div className="flex size-full flex-1 flex-col items-center justify-center gap-1.5 p-6 text-center">
      {icon && <div className="mb-2 text-subtle [&>svg]:size-8 [&>svg]:stroke-[1.5]">{icon}</div>}
      <h2 className="text-lg font-semibold">{title}</h2>
      {description && <p className="max-w-md text-balance text-muted">{description}</p>}
      {action && <div className="mt-3 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  )
}
