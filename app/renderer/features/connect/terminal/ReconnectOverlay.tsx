import { useTranslation } from 'react-i18next'
import { useSettings } from '../../../state/settings.ts'
import type { TerminalPane } from '../../../workspace/panes.ts'
import { type PaneStatus, useWorkspaceStatus } from '../../../workspace/status.ts'
import { SessionEndBox } from './SessionEndBox.tsx'

/** Says how a session stands that is not running, while no connect screen does. */
export function ReconnectOverlay({ pane }: { pane: TerminalPane }) {
  const { t } = useTranslation('terminal')
  const phase = useWorkspaceStatus(({ panes }) => phaseOf(panes[pane.paneId]))
  const isScreenComing = useSettings(({ settings }) => settings['terminal.connectScreen'] === 'always')
  if (phase === 'ended') return <SessionEndBox pane={pane} />
  if (phase === 'ready' || isScreenComing) return null
  return (
    // Late, so that a shell that is there at once brings no flicker.
    <output className="pointer-events-none absolute top-2 left-2 rounded-full border bg-raised px-3 py-1 text-sm text-muted shadow-control transition-opacity delay-200 starting:opacity-0">
      {t(`overlay.${phase}`)}
    </output>
  )
}

function phaseOf(status: PaneStatus | undefined): 'connecting' | 'authenticating' | 'ready' | 'ended' {
  const state = status?.state ?? 'idle'
  // Only the automatic attempts after a drop are counted. One that the person asked for has lost nothing.
  if (state === 'idle' || (state === 'reconnecting' && status?.attempt === undefined)) return 'connecting'
  return state === 'connecting' || state === 'authenticating' || state === 'ready' ? state : 'ended'
}
