/*
 * Draws the bar above a pane with its name, the state of its session and its buttons, and starts
 * the drag that moves the pane. Everything shown comes from the pane, its tab and its live status;
 * the bar keeps no state of its own. The state, the header slot, the broadcast badge and the split
 * buttons appear for terminals alone, while each kind of pane can be closed.
 */
import { Rows2 } from 'lucide-react'
import type { DragEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { Badge } from '../../kit/display/Badge.tsx'
import { cn } from '../../kit/cn.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { CloseIcon, type Icon, SplitIcon, icon } from '../../kit/icons.tsx'
import { requestClosePane } from '../../workspace/close-requests.ts'
import type { Pane } from '../../workspace/panes.ts'
import { usePaneStatus } from '../../workspace/status.ts'
import type { Tab } from '../../workspace/tabs-store.ts'
import { splitPane } from './actions.ts'
import { PaneSlot } from './PaneSlot.tsx'
import { StatusDot } from '../../workspace/StatusDot.tsx'

/**
 * A type of its own keeps the drag of a pane apart from dragged text or files.
 */
export const PANE_MIME = 'application/x-velmarch-pane'

/**
 * Reduces eight session states to the five words a person sees. Each value is the end of a
 * translation key, so a new state needs an entry here and a new word needs a translation.
 */
const STATE_WORDS = {
  idle: 'connecting',
  connecting: 'connecting',
  authenticating: 'connecting',
  ready: 'connected',
  reconnecting: 'reconnecting',
  error: 'failed',
  closed: 'closed',
  disconnected: 'closed',
} as const

const SplitDownIcon = icon(Rows2)

/** Names the pane and the state of its session, and is the handle that it is dragged by. */
export function PaneHeader({ tab, pane }: { tab: Tab; pane: Pane }) {
  const { t } = useTranslation('terminal')
  const { paneId, title } = pane
  const { state, remoteTitle, cwd } = usePaneStatus(paneId)
  const isTerminal = pane.kind === 'terminal'

  // The drag carries just the pane's id; whoever takes the drop has to look the pane up.
  function startDrag({ dataTransfer }: DragEvent): void {
    dataTransfer.setData(PANE_MIME, paneId)
    dataTransfer.effectAllowed = 'move'
  }

  // The header can be dragged only in a split layout, and the grab cursor follows the same
  // attribute. The remote title is left out when it equals the name.
  return (
    <header
      draggable={tab.layout.type === 'split'}
      onDragStart={startDrag}
      className={cn(
        'flex h-control shrink-0 items-center gap-2 border-b pr-1 pl-3 text-sm [[draggable=true]]:cursor-grab',
        tab.focusedPaneId === paneId ? 'bg-raised' : 'bg-surface text-muted',
      )}
    >
      <StatusDot paneIds={[paneId]} />
      <span title={title} className="max-w-3/5 min-w-8 truncate font-medium">
        {title}
      </span>
      {remoteTitle && remoteTitle !== title && (
        <span title={remoteTitle} className="max-w-max flex-1 truncate text-muted">
          {remoteTitle}
        </span>
      )}
      {isTerminal && <span className="shrink-0 text-subtle">{t(`sessionMenu.state.${STATE_WORDS[state]}`)}</span>}
      {cwd && <span className="max-w-max flex-1 truncate text-subtle">· {folderName(cwd)}</span>}
      {isTerminal && <PaneSlot slot="header" pane={pane} tab={tab} isFocused={tab.focusedPaneId === paneId} />}
      {isTerminal && tab.broadcast && <Badge tone="warning">{t('broadcast.badge')}</Badge>}
      <div className="ml-auto flex shrink-0">
        {isTerminal && (
          <>
            <Tool label={t('pane.splitRight')} icon={SplitIcon} onClick={() => splitPane(paneId, 'right')} />
            <Tool label={t('pane.splitDown')} icon={SplitDownIcon} onClick={() => splitPane(paneId, 'down')} />
          </>
        )}
        <Tool label={t('pane.close')} icon={CloseIcon} onClick={() => requestClosePane(paneId)} />
      </div>
    </header>
  )
}

/**
 * The icon gets a capitalised name, as JSX would take a lowercase tag for an HTML element.
 */
function Tool({ label, icon: Picture, onClick }: { label: string; icon: Icon; onClick: () => void }) {
  return (
    <IconButton label={label} onClick={onClick} className="size-6 text-muted hover:text-text">
      <Picture className="size-3.5" />
    </IconButton>
  )
}

/**
 * Splits at both kinds of slash and skips empty parts: '/home/me/' gives 'me' and 'C:\Users' gives
 * 'Users'. The root has no parts left and stays '/'.
 */
const folderName = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? '/'
