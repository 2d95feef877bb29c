/*
 * Draws its children as one divided card, and is the container `settings` for container queries.
 */
import type { ReactNode } from 'react'

export function SettingsGroup({ children }: { children: ReactNode }) {
  return <div className="@container/settings divide-y rounded-lg border bg-surface">{children}</div>
}
