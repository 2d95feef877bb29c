import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import type { EventPayload } from '#contract/ipc/messages'
import { invoke, on } from '../../../bridge.ts'
import { errorText } from '../../../format/connect.ts'
import type { PaneSlotProps } from '../../../frame/registry.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { without } from '../../../state/without.ts'
import { paneOfSession, usePaneStatus } from '../../../workspace/status.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { PaneBar } from '../PaneBar.tsx'

/** How long the bar stays after the snippet was typed. */
const TYPED_MS = 4000

interface TerminalRun {
  name: string
  sessionId: string
  /** It belongs to the host, and is no snippet for which the terminal was opened. */
  isStartup?: boolean
  /** Undefined while the snippet waits for the prompt. */
  end?: EventPayload<'snippets.ran'>
}

/** Says what became of the snippet for which the terminal was opened. */
export function TerminalRunBar({ pane: { paneId } }: PaneSlotProps) {
  const { t } = useTranslation(['snippets', 'terminal'])
  const run = useTerminalRuns((runs) => runs[paneId])
  const { running, asking } = usePaneStatus(paneId)
  const { name = '', sessionId = '', isStartup, end } = run ?? {}
  const isTyped = end !== undefined && !end.problem && end.error === undefined
  useEffect(() => {
    if (!isTyped || running) return undefined
    const timer = setTimeout(() => forget(paneId), TYPED_MS)
    return () => clearTimeout(timer)
  }, [isTyped, running, paneId])
  // It would cover the question, for which the snippet waits, too.
  if (!run || asking) return null

  const onDismiss = () => forget(paneId)
  if (!end) {
    const typeNow = () => void attempt(() => invoke('snippets.typeNow', { sessionId }))
    const cancel = () => void attempt(() => invoke('snippets.cancelRun', { sessionId }))
    return (
      <PaneBar
        look="busy"
        title={t('terminalRun.waiting', { name })}
        onDismiss={onDismiss}
        action={
          <>
            <Button size="sm" onClick={typeNow}>
              {t('terminalRun.typeNow')}
            </Button>
            {!isStartup && (
              <Button size="sm" onClick={cancel}>
                {t('fleetRun.cancel')}
              </Button>
            )}
          </>
        }
      />
    )
  }
  if (isTyped) {
    const title = t(running ? 'terminalRun.running' : 'terminalRun.typed', { name })
    return <PaneBar look={running ? 'busy' : 'done'} title={title} onDismiss={onDismiss} />
  }
  return (
    <PaneBar
      look="failed"
      title={t(end.hasBegun ? 'terminalRun.partly' : 'terminalRun.notRun', { name })}
      onDismiss={onDismiss}
    >
      <span className="text-sm wrap-anywhere">
        {end.problem ? t(`terminal:typing.problem.${end.problem}`) : end.error && errorText(end.error)}
      </span>
    </PaneBar>
  )
}

/** By pane id. */
const useTerminalRuns = create<Record<string, TerminalRun>>(() => ({}))
const { getState, setState } = useTerminalRuns

/** Call this when the pane has been connected with the session that was opened for the snippet. */
export function noteTerminalRun(paneId: string, run: TerminalRun): void {
  const closed = Object.keys(getState()).filter((id) => !tabs.getPane(id))
  setState({ ...without(getState(), ...closed), [paneId]: run }, true)
}

/** The startup commands that wait for a prompt. */
export const followStartups = (): (() => void) =>
  on('snippets.waits', ({ sessionId, name }) => {
    const paneId = paneOfSession(sessionId)
    if (paneId && name !== null) noteTerminalRun(paneId, { name, sessionId, isStartup: true })
    else if (paneId && getState()[paneId]?.isStartup) forget(paneId)
  })

export const followTerminalRuns = (): (() => void) =>
  on('snippets.ran', (end) => {
    const paneId = paneOfSession(end.sessionId)
    const run = paneId && getState()[paneId]
    if (run) setState({ [paneId]: { ...run, end } })
  })

const forget = (paneId: string): void => setState(without(getState(), paneId), true)
