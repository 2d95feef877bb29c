/*
 * Explains why a session ended and offers what can be done next. The pane's status, its target and
 * the machine to name go into `sessionEndView`, which decides on the texts and the actions. The
 * component formats those texts and maps each action to its effect.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatConnectText } from '../../../format/connect.ts'
import { formatDate, TIME } from '../../../format/dates.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { WarningIcon } from '../../../kit/icons.tsx'
import { codeClass } from '../../../kit/styles.ts'
import { requestClosePane } from '../../../workspace/close-requests.ts'
import { useConnectProgress } from '../../../workspace/connect-progress.ts'
import { openDialog } from '../../../workspace/dialogs.ts'
import { type TerminalPane, hostIdOf } from '../../../workspace/panes.ts'
import { disconnect, reconnect } from '../../../workspace/runtime/connection.ts'
import { usePaneStatus } from '../../../workspace/status.ts'
import { runFailureAction } from '../failure-actions.ts'
import type { FailedMachine } from '../texts/failure.ts'
import { type SessionEndAction, sessionEndView } from './session-end.ts'

/** Covers the last screen of an ended session, with the reason and the next steps. */
export function SessionEndBox({ pane }: { pane: TerminalPane }) {
  const { t } = useTranslation('connect')
  const { paneId, spec } = pane
  const status = usePaneStatus(paneId)
  const [isCopied, setCopied] = useState(false)
  const hostId = hostIdOf(pane)
  const quick = 'quick' in spec.target ? spec.target.quick : undefined
  // A saved host takes precedence over a quick target; a pane with neither counts as the device
  // itself.
  const target = hostId ? 'host' : quick ? 'quick' : 'device'
  // The status is spread first, so the four fields after it win over any of the same name.
  const view = sessionEndView({ ...status, label: pane.title, machine: useFailedMachine(pane), target })

  const isRetrying = view.reason === 'reconnecting'
  const title = formatConnectText(view.title)
  const body = view.body && formatConnectText(view.body)
  const when = view.endedAt ? t('end.when', { time: formatDate(view.endedAt, TIME) }) : undefined
  const connect = () => reconnect(paneId)
  // The record type demands an effect for each action. Three of them do the same and differ only
  // in the button's label, which comes from the action's name.
  const effects: Record<SessionEndAction, () => unknown> = {
    connect,
    reconnect: connect,
    retryNow: connect,
    stop: () => disconnect(paneId),
    close: () => requestClosePane(paneId),
    editHost: () => runFailureAction('edit-host', hostId),
    // Does nothing without a quick target, as there would be no address to save.
    saveHost: () => quick && openDialog({ kind: 'saveHost', paneId, target: quick }),
    // Missing parts are filtered out, so they leave no blank lines. The raw message is copied even
    // during a retry, when the box hides it. The label changes to "copied" only if `copyText`
    // reports success.
    copy: async () => setCopied(await copyText([title, body, view.raw, when].filter(Boolean).join('\n'))),
    log: () => openDialog({ kind: 'connLog', paneId }),
  }

  return (
    // The pointer passes through, so that the last screen can still be scrolled and copied.
    <div className="pointer-events-none absolute inset-0 flex bg-background/60 p-3">
      <div
        role={view.problem ? 'alert' : 'status'}
        className={cn(
          'pointer-events-auto m-auto flex max-h-full w-136 max-w-full flex-col gap-2 overflow-y-auto rounded-xl border bg-raised p-4 wrap-anywhere shadow-floating',
          view.problem && 'border-danger/50',
        )}
      >
        <h2 className="flex gap-2 text-lg font-semibold">
          {view.problem && <WarningIcon className="mt-0.5 text-danger" />}
          {title}
        </h2>
        {isRetrying && <p className="text-muted">{t('end.attemptOnly', { attempt: status.attempt })}</p>}
        {body && <p className="text-muted">{body}</p>}
        {view.raw && !isRetrying && <p className={codeClass}>{view.raw}</p>}
        {when && <p className="text-sm text-subtle">{when}</p>}
        <div className="mt-2 flex flex-wrap gap-2">
          {view.actions.map((action, place) => (
            <Button
              key={place}
              size="sm"
              data-takes-keys={place === 0 || undefined}
              variant={place === 0 ? 'primary' : 'secondary'}
              onClick={() => void effects[action]()}
            >
              {t(action === 'copy' && isCopied ? 'end.copied' : `end.action.${action}`)}
            </Button>
          ))}
        </div>
      </div>
    </div>
  )
}

/**
 * Finds the machine that the texts should name, even when no progress is known for the session.
 */
function useFailedMachine({ sessionId, title, spec: { target } }: TerminalPane): FailedMachine {
  const waypoints = useConnectProgress(({ byId }) => byId[sessionId ?? '']?.waypoints)
  // The last failed waypoint is the one furthest along the way: if a jump host and the destination
  // are both marked, the destination is taken.
  const failed = waypoints?.findLast(({ status }) => status === 'failed')
  // Without a failed waypoint the end of the way stands in, then the quick target. If that is
  // missing too, the spread below adds nothing and only `host` remains.
  const machine = failed ?? waypoints?.at(-1) ?? ('quick' in target ? target.quick : undefined)
  // Only a failed jump host goes by its own label. For a failed proxy or destination, the title of
  // the pane is used.
  return { ...machine, host: failed?.kind === 'jump' ? failed.label : title }
}
