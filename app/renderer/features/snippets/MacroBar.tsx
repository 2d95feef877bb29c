/*
 * Follows running macros and shows their progress in a bar on the pane. `followMacros` stores the
 * latest `macro.state` event by pane id, and `MacroBar` draws the entry of its own pane, so a bar
 * that mounts late still finds the current state. Entries go when a macro is cancelled, when its
 * bar is dismissed, some seconds after it is done, or with the next stored event once the pane has
 * closed.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import type { EventPayload } from '#contract/ipc/messages'
import { macroFailureText } from '#core-model/snippets/macro-text'
import { invoke, on } from '../../bridge.ts'
import { errorText } from '../../format/connect.ts'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { without } from '../../state/without.ts'
import { paneOfSession } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabs } from '../../workspace/tabs.ts'
import { PaneBar } from './PaneBar.tsx'

/** How long the bar of a finished macro stays. */
const DONE_MS = 4000

/** Shows the progress of the macro that runs in the pane's session. */
export function MacroBar({ pane: { paneId } }: PaneSlotProps) {
  const view = useMacroViews((views) => views[paneId])
  // Depends on the view itself, so a new event for the pane clears the old timer. A macro started
  // two seconds after another was done thus keeps its bar. Unmounting clears the timer too, and
  // the full time starts again on the next mount.
  useEffect(() => {
    if (view?.state !== 'done') return undefined
    const timer = setTimeout(() => hideMacro(paneId), DONE_MS)
    return () => clearTimeout(timer)
  }, [view, paneId])
  return view && <Bar view={view} onDismiss={() => hideMacro(paneId)} />
}

function Bar({ view, onDismiss }: { view: MacroView; onDismiss: () => void }) {
  const { t } = useTranslation('macro')
  // `step` counts from zero and is shown plus one: step 0 of a total of 3 reads as step 1.
  const { runId, name, state, step, total, pattern = '', failure } = view
  const isFailed = state === 'failed'
  const isHeld = state === 'held'
  // Includes a held macro, which can still be cancelled and has a step to show. The look and the
  // title therefore test for held before they test for running.
  const isRunning = !isFailed && state !== 'done'
  const detail =
    state === 'waiting' ? t('bar.waiting', { pattern }) : t(state === 'pausing' ? 'bar.pausing' : 'bar.running')
  return (
    <PaneBar
      look={isFailed || isHeld ? state : isRunning ? 'busy' : 'done'}
      title={t(`bar.${isFailed || isHeld ? state : isRunning ? 'label' : 'done'}`, { name })}
      action={
        isRunning && (
          <>
            {isHeld && (
              <Button
                size="sm"
                variant="primary"
                onClick={() => void attempt(() => invoke('macro.continue', { runId }))}
              >
                {t('bar.continue')}
              </Button>
            )}
            <Button size="sm" onClick={() => void attempt(() => invoke('macro.cancel', { runId }))}>
              {t('bar.cancel')}
            </Button>
          </>
        )
      }
      onDismiss={onDismiss}
    >
      {isRunning && (
        <>
          <span className="text-sm text-muted tabular-nums">{t('bar.step', { n: step + 1, count: total })}</span>
          {!isHeld && <span className="min-w-0 truncate text-sm text-muted">{detail}</span>}
        </>
      )}
      {isFailed && failure && (
        <span className="text-sm wrap-anywhere">
          {macroFailureText(failure, (key, parameters) => t(key, parameters ?? {}), errorText)}
        </span>
      )}
    </PaneBar>
  )
}

type MacroView = EventPayload<'macro.state'>

/** By pane id. A macro may start while its terminal is hidden, and then wait for half an hour. */
const useMacroViews = create<Record<string, MacroView>>(() => ({}))
const { getState, setState } = useMacroViews

export const followMacros = (): (() => void) =>
  on('macro.state', (view) => {
    // Events name a session while the bars go by pane. An event whose session has no pane is
    // dropped.
    const paneId = paneOfSession(view.sessionId)
    if (!paneId) return
    // Its bar would not be seen.
    if (view.state === 'held' && !tabOps.isPaneVisible(paneId)) tellOfHeld(view.name, paneId)
    // Closing a pane does not remove its entry here, so each stored event also sweeps out the
    // entries of closed panes.
    const closed = Object.keys(getState()).filter((id) => !tabs.getPane(id))
    const others = without(getState(), paneId, ...closed)
    // `true` replaces the whole state. Zustand would otherwise merge, and the keys left out of
    // `others` would stay.
    setState(view.state === 'cancelled' ? others : { ...others, [paneId]: view }, true)
  })

/**
 * Runs outside any component, so it uses the shared `i18n` instance with the namespace written
 * into the key.
 */
const tellOfHeld = (name: string, paneId: string): number =>
  toast({
    title: i18n.t('macro:bar.held', { name }),
    variant: 'warning',
    action: { label: i18n.t('sessions:actions.open'), onSelect: () => tabs.focusPane(paneId) },
  })

const hideMacro = (paneId: string): void => setState(without(getState(), paneId), true)
