/*
 * Puts a frozen object of functions on a window, through which end-to-end tests read navigation,
 * tabs, panes and prompts. Each call reads the stores anew, so a test can poll it. It returns
 * mostly plain summaries and offers nothing that changes state.
 */
import { defaultNavId, getNavItems, getOverlays } from './frame/registry.ts'
import { usePromptsStore } from './state/prompts.ts'
import { useUiStore } from './state/ui.ts'
import { sessionIdOf } from './workspace/panes.ts'
import { getController } from './workspace/runtime/runtimes.ts'
import { paneStatus, statusDot, useWorkspaceStatus } from './workspace/status.ts'
import { tabs } from './workspace/tabs.ts'

/** Gives tests access to the state of a window. Only development builds open a window with it. */
export function installTestProbe(target: Window, isReady: () => boolean): void {
  // Functions handed on directly, such as listTabs, are called with the probe as "this", so they
  // must not depend on it.
  const probe = {
    ready: isReady,
    navItems: () => getNavItems().map(({ id }) => id),
    overlays: () => getOverlays().map(({ id }) => id),
    activeNav: () => useUiStore.getState().activeNav ?? defaultNavId(),
    view: () => useUiStore.getState().view,
    tabs: tabs.listTabs,
    activeTabId: tabs.activeTabId,
    pendingPrompts: () => usePromptsStore.getState().queue.map(({ promptId, kind }) => ({ promptId, kind })),
    highlight: (paneId: string) => getController(paneId)?.highlightStats() ?? null,
    panes: () => tabs.listTabs().flatMap(({ paneIds }) => paneIds.map(describePane)),
  }
  // Defined without flags, the property cannot be replaced or deleted, and installing a second
  // probe on the same window throws.
  Object.defineProperty(target, '__velmarchTest', { value: Object.freeze(probe) })
  target.document.documentElement.classList.add('velmarch-e2e')
}

function describePane(paneId: string) {
  // The id must belong to an open pane; panes() takes its ids from the current tabs.
  const pane = tabs.getPane(paneId)!
  const status = paneStatus(paneId)
  return {
    paneId,
    kind: pane.kind,
    title: pane.title,
    sessionId: sessionIdOf(pane),
    state: status.state,
    dot: statusDot(status),
    unread: status.unread,
    awaitingInput: status.awaitingInput,
    pendingConnect: paneId in useWorkspaceStatus.getState().pendingConnect,
  }
}
