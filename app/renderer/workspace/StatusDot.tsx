import { useTranslation } from 'react-i18next'
import { StateSign } from '../kit/display/StateDot.tsx'
import { type StatusDot as Dot, statusDot, useWorkspaceStatus, worstDot } from './status.ts'
import { useTabsStore } from './tabs-store.ts'

const TONES = {
  none: 'off',
  connecting: 'busy',
  ready: 'on',
  unread: 'news',
  awaiting: 'waiting',
  error: 'error',
} as const

/**
 * The status of a pane, or the worst of several. Only terminals have one: a file pane must not show "Not connected".
 */
export function StatusDot({ paneIds }: { paneIds: readonly string[] }) {
  const { t } = useTranslation('terminal')
  const dot = useStatusDot(paneIds)
  if (!dot) return null
  const label = t(`status.${dot}`)
  return (
    <span role="img" aria-label={label} title={label} className="shrink-0">
      <StateSign tone={TONES[dot]} />
    </span>
  )
}

export function useStatusDot(paneIds: readonly string[]): Dot | undefined {
  const dot = useWorkspaceStatus(({ panes }) => worstDot(paneIds.map((paneId) => statusDot(panes[paneId]))))
  const hasTerminal = useTabsStore(({ panes }) => paneIds.some((paneId) => panes[paneId]?.kind === 'terminal'))
  return hasTerminal ? dot : undefined
}
