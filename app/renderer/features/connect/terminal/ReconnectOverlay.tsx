import { useTranslation } from 'react-i18next'
import { useSettings } from '../../../state/settings.ts'
import type { TerminalPane } from '../../../workspace/panes.ts'
import { type PaneStatus, useWorkspaceStatus } from '../../../workspace/status.ts'
import { SessionEndBox } from './SessionEndBox.tsx'

/** Shows the state of a session that is not running, unless a connect screen does. */
export function ReconnectOverlay({ pane }: { pane: TerminalPane }) {
  const { t } = useTranslation('terminal')
  const phase = useWorkspaceStatus(({ panes }) => phaseOf(panes[pane.paneId]))
  const isScreenComing = useSettings(({ settings }) => settings['terminal.connectScreen'] === 'always')
  if (phase === 'ended') return <SessionEndBox pane={pane} />
  if (phase === 'ready' || isScreenComing) return null
  return (
    // Delayed, so that a shell that starts at once causes no flicker.
    <output className="pointer-events-none absolute top-2 left-2 rounded-full border bg-raised px-3 py-1 text-sm text-muted shadow-control transition-opacity delay-200 starting:opacity-0">
      {t(`overlay.${phase}`)}
    </output>
  )
}

function phaseOf(status: PaneStatus | undefined): 'connecting' | 'authenticating' | 'ready' | 'ended' {
  const state = status?.state ?? 'idle'
  // Only automatic reconnects are numbered. For one that the person started, no connection was lost.
  if (state === 'idle' || (state === 'reconnecting' && status?.attempt === undefined)) return 'connecting'
  return state === 'connecting' || state === 'authenticating' || state === 'ready' ? state : 'ended'
}
