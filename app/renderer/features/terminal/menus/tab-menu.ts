/*
 * Builds the list of entries for a tab's menu from the state at the moment of the call. It reads
 * the tab, its focused pane, the order of the strip and the current selection once; labels,
 * enabled flags and click handlers then share that snapshot. Entries for the focused pane are
 * added only if that pane is a terminal. The choices of the colour submenu are built separately,
 * with texts from another namespace.
 */
import type { TFunction } from 'i18next'
import { TAB_COLORS } from '#core-model/appearance/appearance'
import { i18n } from '../../../i18n/i18n.ts'
import type { MenuEntry } from '../../../kit/layers/menu-entries.ts'
import { requestCloseTab, requestCloseTabs } from '../../../workspace/close-requests.ts'
import { openDialog } from '../../../workspace/dialogs.ts'
import { registeredEntries } from '../../../workspace/session-menu-entries.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { type Tab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { canBroadcast, canDuplicate, startRenaming } from '../actions.ts'
import { groupSelectedTabs, selectedTabs } from '../tab-bar/selection.ts'
import { entry, separator } from './live-entries.ts'
import { terminalEntries } from './session-menu.ts'

/**
 * Handlers keep the values read here, so a click on the broadcast entry does what its label said,
 * even if the flag has changed since.
 */
export function tabMenuEntries(t: TFunction<'terminal'>, tab: Tab): MenuEntry[] {
  const { id, broadcast } = tab
  const focused = tabs.getPane(tab.focusedPaneId)
  // Another kind of focused pane counts as no terminal, which leaves out the registered entries
  // and passes undefined to terminalEntries.
  const terminal = focused?.kind === 'terminal' ? focused : undefined
  const strip = useTabsStore.getState().tabs.map((other) => other.id)
  // With strip [a, b, c] and b as the tab, index is 1: left moves to 0, right to 2, the others are
  // [a, c] and those on the right [c].
  const index = strip.indexOf(id)
  const selected = selectedTabs()
  const isSplit = tab.layout.type === 'split'
  // The group entry acts on the selection, not on this tab, so it is enabled only when this tab
  // belongs to the selection.
  const canGroup = selected.length > 1 && selected.includes(id)

  return [
    entry('rename', t('tabs.rename'), () => startRenaming(id)),
    entry('duplicate', t('tabs.duplicate'), () => tabs.duplicateTab(id), canDuplicate(tab)),
    tabColorEntry(tab),
    separator('s0'),
    ...Object.values(terminalEntries(t, terminal)),
    ...(terminal ? registeredEntries('tab', terminal) : []),
    separator('s1'),
    entry(
      'broadcast',
      t(broadcast ? 'tabs.broadcastOff' : 'tabs.broadcastOn'),
      () => tabs.setBroadcast(id, !broadcast),
      canBroadcast(tab),
    ),
    entry(
      'mode',
      t(tab.viewMode === 'split' ? 'tabs.focusMode' : 'tabs.splitMode'),
      () => tabs.toggleViewMode(id),
      isSplit,
    ),
    // Hidden for less than two tabs.
    ...(selected.length > 1
      ? [entry('group', t('tabs.groupSelected', { count: selected.length }), groupSelectedTabs, canGroup)]
      : []),
    entry('splitTabs', t('tabs.splitIntoTabs'), () => tabOps.splitTabIntoTabs(id), isSplit),
    entry('saveTemplate', t('tabs.saveTemplate'), () => openDialog({ kind: 'saveTemplate', tabId: id })),
    separator('s2'),
    entry('moveLeft', t('tabs.moveLeft'), () => tabs.moveTab(id, index - 1), index > 0),
    entry('moveRight', t('tabs.moveRight'), () => tabs.moveTab(id, index + 1), index < strip.length - 1),
    separator('s3'),
    entry('close', t('tabs.close'), () => requestCloseTab(id)),
    entry('closeOthers', t('tabs.closeOthers'), () => requestCloseTabs(strip.toSpliced(index, 1)), strip.length > 1),
    entry('closeRight', t('tabs.closeRight'), () => requestCloseTabs(strip.slice(index + 1))),
  ]
}

function tabColorEntry(tab: Tab): MenuEntry {
  // An undefined colour is a choice of its own, labelled as the host's. 'none' is a non-empty
  // string, so it gets a label from the colour names.
  const choice = (color: Tab['color']): MenuEntry => ({
    id: `color-${color ?? 'host'}`,
    label: i18n.t(color ? `common:tabColor.names.${color}` : 'common:tabColor.host'),
    checked: color === tab.color,
    onSelect: () => tabs.setTabColor(tab.id, color),
  })
  return {
    id: 'color',
    label: i18n.t('common:tabColor.label'),
    submenu: [choice(undefined), separator('color-sep'), choice('none'), ...TAB_COLORS.map(choice)],
  }
}
