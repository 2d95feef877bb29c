import { useTranslation } from 'react-i18next'
import { type StatusDot as Dot, statusDot, useWorkspaceStatus, worstDot } from './status.ts'
import { useTabsStore } from './tabs-store.ts'

const TONES = {
  none: 'border border-subtle',
  connecting: 'animate-pulse bg-primary',
  ready: 'bg-subtle',
  unread: 'bg-success',
  awaiting: 'bg-warning',
  error: 'bg-danger',
}

/**
 * The status of a pane, or the worst of several. Only terminals have one: a file pane must not show "Not connected".
 */
export function StatusDot({ paneIds }: { paneIds: readonly string[] }) {
  const { t } = useTranslation('terminal')
  const dot = useStatusDot(paneIds)
  if (!dot) return null
  const label = t(`status.${dot}`)
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={`size-2 shrink-0 rounded-full forced-color-adjust-none ${TONES[dot]}`}
    />
  )
}

export function useStatusDot(paneIds: readonly string[]): Dot | undefined {
  const dot = useWorkspaceStatus(({ panes }) => worstDot(paneIds.map((paneId) => statusDot(panes[paneId]))))
  const hasTerminal = useTabsStore(({ panes }) => paneIds.some((paneId) => panes[paneId]?.kind === 'terminal'))
  return hasTerminal ? dot : undefined
}
