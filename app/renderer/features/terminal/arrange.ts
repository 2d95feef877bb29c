/*
 * Builds the submenus that rearrange panes and tabs without a mouse: resizing, swapping, moving to
 * another tab and joining tabs. Tabs, titles and separators are read when an entry is built, and
 * the handlers keep those values until they are clicked. Resizing only moves the focus to a
 * separator, and the arrow keys do the rest.
 */
import type { TFunction } from 'i18next'
import type { MenuEntry } from '../../kit/layers/menu-entries.ts'
import { leafIds } from '../../workspace/layout.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { entry, separator } from './menu-entry.ts'
import { nameInTab } from './place.ts'

// Menu entries for what can be dragged with the mouse.

export function arrangeEntry(t: TFunction<'terminal'>, tab: Tab, paneId: string): MenuEntry {
  // Empty for a lone pane, which disables the whole submenu, moves to other tabs included. Joining
  // the tabs still works then.
  const others = leafIds(tab.layout).filter((id) => id !== paneId)
  const tabsToMoveTo = otherTabs(tab)
  const edges = { width: edgeOf(paneId, 'vertical'), height: edgeOf(paneId, 'horizontal') }
  return {
    id: 'arrange',
    label: t('arrange.label'),
    disabled: others.length === 0,
    submenu: [
      ...(['width', 'height'] as const).map((size) =>
        entry(size, t(`arrange.${size}`), () => edges[size]?.focus(), edges[size] !== undefined),
      ),
      separator('arrange-swap'),
      ...others.map((id) =>
        entry(`swap-${id}`, t('arrange.swap', { title: nameInTab(t, tab.layout, tabs.getPane(id)!) }), () =>
          tabOps.swapPanes(tab.id, paneId, id),
        ),
      ),
      ...(tabsToMoveTo.length > 0 ? [separator('arrange-move')] : []),
      ...tabsToMoveTo.map(({ id, title }) =>
        entry(`move-${id}`, t('arrange.moveTo', { title }), () => orNotify(() => tabOps.movePaneToTab(paneId, id))),
      ),
    ],
  }
}

export function joinEntry(t: TFunction<'terminal'>, tab: Tab): MenuEntry {
  const others = otherTabs(tab)
  return {
    id: 'join',
    label: t('arrange.join'),
    disabled: others.length === 0,
    submenu: others.map(({ id, title }) =>
      entry(`join-${id}`, title, () => orNotify(() => tabOps.mergeTabs([id, tab.id]))),
    ),
  }
}

const otherTabs = (tab: Tab): Tab[] => useTabsStore.getState().tabs.filter(({ id }) => id !== tab.id)

/**
 * Moving and joining add panes to a tab and can fail at the pane limit, so the error becomes a
 * notice.
 */
function orNotify(rearrange: () => unknown): void {
  try {
    rearrange()
  } catch (error) {
    notifyPaneLimit(error)
  }
}

/** The nearest separator beside a visible pane. The arrow keys move it while it has the focus. */
function edgeOf(paneId: string, orientation: 'vertical' | 'horizontal'): HTMLElement | undefined {
  const surface = `[data-tab-layer=shown] [data-pane="${CSS.escape(paneId)}"]`
  // Climbs from the innermost panel outwards and tries the next sibling before the previous one.
  // For a pane stacked above another in the right half of a row, "horizontal" matches at once,
  // while "vertical" matches one level up, at the panel of the whole stack. A pane in a hidden tab
  // finds no panel, so the loop does not run.
  let panel = document.querySelector(surface)?.closest('[data-panel]')
  for (; panel; panel = panel.parentElement?.closest('[data-panel]'))
    for (const edge of [panel.nextElementSibling, panel.previousElementSibling])
      if (edge instanceof HTMLElement && edge.ariaOrientation === orientation) return edge
  return undefined
}
