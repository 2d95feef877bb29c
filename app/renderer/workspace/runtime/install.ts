/*
 * Ties the window's terminals to everything that changes them, until the returned function is
 * called. Session events find their pane through paneOfSession and update its status, prompts or
 * output. Changes to the tabs end panes that have gone and connect new ones, while changes to
 * settings, the color scheme or a pane's look reapply the options of all terminals. Most handlers
 * work on the shared `runtimes` map, so a pane without a terminal yet is passed over by them.
 */
import type { QueryCacheNotifyEvent } from '@tanstack/react-query'
import type { EventPayload } from '#contract/ipc/messages'
import { hasAttemptEnded } from '#core-model/connect/connect-progress'
import { on } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { subscribeOsScheme } from '../../theme/theme.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { queryClient } from '../../state/queries.ts'
import { onAppUnblocked } from '../../state/lock.ts'
import { usePromptsStore } from '../../state/prompts.ts'
import { useScreenReader } from '../../state/screen-reader.ts'
import { useSettings } from '../../state/settings.ts'
import { useUiStore } from '../../state/ui.ts'
import { forgetPaneAppearance, useSessionAppearanceStore } from '../appearance.ts'
import { applyConnectProgress } from '../connect-progress.ts'
import { closeDialogsOf, closeQuestionsOfShell } from '../dialogs.ts'
import { followLeftBehind } from '../left-behind.ts'
import { type Pane, hostIdOf } from '../panes.ts'
import { takeRestoreSpec } from '../restore-specs.ts'
import { forgetKept } from '../../state/kept.ts'
import { applySessionState, forgetPane, markSeen, paneOfSession, paneStatus, patchPane } from '../status.ts'
import { tabOps } from '../tab-ops.ts'
import { type Workspace, useTabsStore } from '../tabs-store.ts'
import { tabs } from '../tabs.ts'
import { closeSession, connect } from './connection.ts'
import { sendSize } from './input.ts'
import { applySettingsToAll, loadHostOverrides } from './look.ts'
import { onSessionData } from './output.ts'
import { disposeRuntime } from './runtime.ts'
import { getController, runtimes, sessionOfPane } from './runtimes.ts'

/** Synchronizes the window's terminals with its tabs, its settings and the sessions of the main process. */
export function installTerminalRuntime(): () => void {
  // The subscription below reports later changes only, so panes that are already in the store are
  // connected from here.
  queueMicrotask(connectNewPanes)
  // The last argument is a cleanup step, not a subscription: it ends the panes that are in the
  // store at that moment, file panes included.
  return stopAll(
    on('session.data', onSessionData),
    on('session.state', onSessionState),
    on('session.progress', onProgress),
    on('session.unsent', onUnsent),
    on('window.screenReader', () => useScreenReader.setState(true)),
    followLeftBehind(),
    queryClient.getQueryCache().subscribe(followHost),
    useTabsStore.subscribe(followTabs),
    useUiStore.subscribe(markVisibleSeen),
    subscribeOsScheme(applySettingsToAll),
    useSettings.subscribe(applySettingsToAll),
    useSessionAppearanceStore.subscribe(applySettingsToAll),
    onAppUnblocked(() => {
      for (const paneId of runtimes.keys()) sendSize(paneId)
    }),
    () => Object.values(useTabsStore.getState().panes).forEach(endPane),
  )
}

function followTabs({ panes }: Workspace, before: Workspace): void {
  markVisibleSeen()
  // Compared by identity, so a pane added to or removed from the same object would go unnoticed.
  if (panes === before.panes) return
  // The old record is passed on because the store no longer has it and endPane needs its session
  // id. With panes a and b before and b and c now, a is ended here and c is connected in the
  // microtask.
  for (const pane of Object.values(before.panes)) if (!(pane.paneId in panes)) endPane(pane)
  // Delayed, because the code that adds a pane may still give it a session or mark it as waiting.
  queueMicrotask(connectNewPanes)
}

/**
 * Goes through all terminal panes, not just added ones, so repeated calls rely on the check for a
 * session and the idle state to skip those already under way.
 */
function connectNewPanes(): void {
  for (const paneId of tabOps.inViewFirst(tabOps.allTerminalPanes().map((pane) => pane.paneId)))
    if (!sessionOfPane(paneId) && paneStatus(paneId).state === 'idle') void connect(paneId)
}

function endPane(pane: Pane): void {
  // A file pane does not own the session that it uses.
  if (pane.kind === 'terminal' && pane.sessionId) closeSession(pane.sessionId)
  // disposeRuntime comes first, so add-ons are detached before the pane's status and appearance
  // are forgotten. It does nothing for a pane without a terminal.
  for (const end of [disposeRuntime, closeDialogsOf, forgetPaneAppearance, forgetPane, forgetKept, takeRestoreSpec])
    end(pane.paneId)
}

function markVisibleSeen(): void {
  for (const paneId of runtimes.keys()) if (tabOps.isPaneVisible(paneId)) markSeen(paneId)
}

/** Whatever shows a host asks for it again once it has changed, and its terminals take the same answer. */
function followHost(event: QueryCacheNotifyEvent): void {
  // The cache also reports fetches that start or fail, and these bring no new answer.
  if (event.type !== 'updated' || event.action.type !== 'success') return
  const [kind, hostId, address] = event.query.queryKey
  if (kind !== 'hosts.resolve' || address !== undefined) return
  // Several panes may show the same host, so the loop goes on after a match.
  for (const runtime of runtimes.values()) {
    const pane = tabs.getPane(runtime.paneId)
    if (pane && hostIdOf(pane) === hostId) void loadHostOverrides(runtime)
  }
}

function onSessionState(event: EventPayload<'session.state'>): void {
  // Comes before loadHostOverrides, which replaces the character set decoder of a terminal with
  // output only if the pane's status is not ready.
  applySessionState(event)
  const paneId = paneOfSession(event.sessionId) ?? ''
  if (event.state !== 'ready') closeQuestionsOfShell(paneId)
  if (event.state !== 'connecting' && event.state !== 'reconnecting') return
  // The new shell would otherwise get mouse reports that the previous one's editor had turned on.
  getController(paneId)?.startOver()
  // The host may have got another character set since the last connect.
  const runtime = runtimes.get(paneId)
  if (runtime) void loadHostOverrides(runtime)
}

function onUnsent({ sessionId, ...text }: EventPayload<'session.unsent'>): void {
  if (!paneOfSession(sessionId)) return
  const description = i18n.t('terminal:typing.missingCharacter', text)
  toast({ title: i18n.t('terminal:typing.unsent'), description, variant: 'warning' })
}

function onProgress({ id, progress }: EventPayload<'session.progress'>): void {
  applyConnectProgress(id, progress)
  // Done before the pane is looked up, so prompts are withdrawn even if no pane has this session.
  // Missing progress counts as an ended attempt.
  if (!progress || hasAttemptEnded(progress)) usePromptsStore.getState().withdraw(id)
  const paneId = paneOfSession(id)
  // True only in the connecting phase with a `wait` set. Missing progress gives false, which
  // clears the mark of an earlier event.
  if (paneId) patchPane(paneId, { asking: progress?.phase === 'connecting' && progress.wait !== undefined })
}
