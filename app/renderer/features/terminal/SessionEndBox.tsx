import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { uiLocale } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { copyText } from '../../kit/clipboard.ts'
import { cn } from '../../kit/cn.ts'
import { WarningIcon } from '../../kit/icons.tsx'
import { requestClosePane } from '../../workspace/close-requests.ts'
import { useConnectProgress } from '../../workspace/connect-progress.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import type { TerminalPane } from '../../workspace/panes.ts'
import { disconnect, reconnect } from '../../workspace/runtime/connection.ts'
import { usePaneStatus } from '../../workspace/status.ts'
import { sessionEndView } from './session-end.ts'

/** Over the last screen of a session that is not running: why not, and what can be done. */
export function SessionEndBox({ pane }: { pane: TerminalPane }) {
  const { t } = useTranslation('connect')
  const { paneId, spec } = pane
  const status = usePaneStatus(paneId)
  const names = useFailedHop(pane)
  const [isCopied, setCopied] = useState(false)

  const view = sessionEndView(status)
  const isRetrying = view.reason === 'reconnecting'
  const isRestored = view.reason === 'restored'
  const quick = 'quick' in spec.target ? spec.target.quick : undefined
  const title = t(view.title, { host: pane.title })
  const body = view.body && t(view.body, { ...names, code: status.exitCode })
  const raw = status.error?.message
  const when = status.endedAt && !isRetrying ? t('end.when', { time: clockTime(status.endedAt) }) : undefined
  const copyDetails = async () => setCopied(await copyText([title, body, raw, when].filter(Boolean).join('\n')))

  return (
    // The veil lets the pointer through: the last screen can still be scrolled and copied from.
    <div className="pointer-events-none absolute inset-0 flex bg-background/60 p-3">
      <div
        role={view.problem ? 'alert' : 'status'}
        className={cn(
          'pointer-events-auto m-auto flex max-h-full w-md max-w-full flex-col gap-2 overflow-y-auto rounded-xl border bg-raised p-4 wrap-anywhere shadow-floating',
          view.problem && 'border-danger/50',
        )}
      >
        <h2 className="flex gap-2 text-lg font-semibold">
          {view.problem && <WarningIcon className="mt-0.5 text-danger" />}
          {title}
        </h2>
        {isRetrying && <p className="text-muted">{t('end.attemptOnly', { attempt: status.attempt })}</p>}
        {body && <p className="text-muted">{body}</p>}
        {raw && !isRetrying && <p className="font-mono text-sm select-text">{raw}</p>}
        {when && <p className="text-sm text-subtle">{when}</p>}
        <div className="mt-2 flex flex-wrap gap-2">
          <Button data-takes-keys size="sm" variant="primary" onClick={() => void reconnect(paneId)}>
            {t(isRetrying ? 'end.action.retryNow' : isRestored ? 'end.action.connect' : 'end.action.reconnect')}
          </Button>
          <Button size="sm" onClick={() => (isRetrying ? disconnect(paneId) : requestClosePane(paneId))}>
            {t(isRetrying ? 'end.action.stop' : 'end.action.close')}
          </Button>
          {quick && (
            <Button size="sm" onClick={() => openDialog({ kind: 'saveHost', paneId, target: quick })}>
              {t('end.action.saveHost')}
            </Button>
          )}
          {!isRestored && (
            <Button size="sm" onClick={() => void copyDetails()}>
              {t(isCopied ? 'end.copied' : 'end.action.copy')}
            </Button>
          )}
        </div>
      </div>
    </div>
  )
}

/** The machine that a failure speaks of, which may be a jump host on the way. */
function useFailedHop({ sessionId, title, spec: { target } }: TerminalPane) {
  const progress = useConnectProgress(({ byId }) => byId[sessionId ?? ''])
  const failed = progress?.waypoints.find(({ status }) => status === 'failed')
  const hop = failed ?? progress?.waypoints.at(-1) ?? ('quick' in target ? target.quick : undefined)
  return { host: failed?.kind === 'jump' ? failed.label : title, address: hop?.address ?? title, port: hop?.port ?? 22 }
}

const clockTime = (time: number): string =>
  new Date(time).toLocaleTimeString(uiLocale(), { hour: '2-digit', minute: '2-digit' })
