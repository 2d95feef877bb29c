import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { LayoutNode, PaneSpec, WorkspaceTab } from '#core-model/records/workspace'
import { isSafeCwd } from '#core-model/records/workspace-limits'
import { type Layout, leaf, leafIds, removePane } from './layout.ts'
import { type Pane, type TerminalSpec, terminalPane } from './panes.ts'
import { restoreSpecs } from './restore-specs.ts'
import { paneStatus, patchPane } from './status.ts'
import { type Tab, insertTab, mustTab, replaceTab, useTabsStore } from './tabs-store.ts'

// Tabs in the format of templates and of the last session. Saved tabs are compared as JSON, so every record here must
// be written with its fields in the same order.

/** What most devices use, and what earlier versions did not save. */
export const DEFAULT_SERIAL_LINE = { baud: 115_200, dataBits: 8, stopBits: '1', parity: 'none', flow: 'none' } as const

/** Throws if one of its panes cannot be saved. */
export function toWorkspaceTab(tabId: string): WorkspaceTab {
  const tab = mustTab(tabId)
  const { layout, viewMode, focusedPaneId } = tab
  return { title: typedTitle(tab), root: toLayoutNode(layout), viewMode, focusedPaneId }
}

/** Leaves out panes that cannot be saved; null if none is left. */
export function toSavableWorkspaceTab(tabId: string): WorkspaceTab | null {
  const tab = mustTab(tabId)
  const { layout: whole, viewMode, focusedPaneId, color } = tab
  const layout = leafIds(whole)
    .filter((paneId) => !isSavable(paneOf(paneId)))
    .reduce<Layout | null>((rest, paneId) => rest && removePane(rest, paneId), whole)
  if (!layout) return null
  const kept = leafIds(layout)
  return {
    title: typedTitle(tab),
    root: toLayoutNode(layout),
    viewMode,
    focusedPaneId: kept.includes(focusedPaneId) ? focusedPaneId : kept[0]!,
    ...(color && { color }),
  }
}

export const isSavable = (pane?: Pane): boolean => pane?.kind === 'terminal' && !('quick' in pane.spec.target)

/** Whether `toWorkspaceTab` accepts it. */
export const isSavableTab = ({ layout }: Tab): boolean =>
  leafIds(layout).every((paneId) => isSavable(useTabsStore.getState().panes[paneId]))

/** Opens the tabs after the active one, with the tmux sessions of their panes. Returns the ids of the tabs. */
export const openWorkspaceTabs = (
  saved: readonly WorkspaceTab[],
  tmuxSessions: Readonly<Record<string, string>> = {},
): string[] => saved.map((tab) => openWorkspaceTab(tab, tmuxSessions))

function openWorkspaceTab(
  { title, root, viewMode, focusedPaneId, color }: WorkspaceTab,
  tmuxSessions: Readonly<Record<string, string>>,
): string {
  /** With those of this tab, so that several terminals of one host are numbered. */
  const panes = { ...useTabsStore.getState().panes }
  const added: Pane[] = []
  let focus: string | undefined

  function toLayout(node: LayoutNode): Layout {
    if (node.type === 'split') return { ...node, children: node.children.map(toLayout) }
    const paneId = node.paneId in panes ? newId() : node.paneId
    const { spec } = node
    const pane = terminalPane({ ...sessionSpecOf(spec), tmuxSession: tmuxSessions[node.paneId] }, panes, paneId)
    panes[paneId] = pane
    added.push(pane)
    if (node.paneId === focusedPaneId) focus ??= paneId
    if (spec.kind === 'host' && spec.cwd && isSafeCwd(spec.cwd, true)) {
      restoreSpecs.set(paneId, spec)
      patchPane(paneId, { workFolder: spec.cwd })
    }
    return leaf(paneId)
  }

  const layout = toLayout(root)
  const tab = mustTab(insertTab(layout, added, focus))
  // Earlier versions also saved automatic titles.
  const customTitle = title.trim() !== '' && title.trim() !== tab.title
  replaceTab({ ...tab, title, customTitle, viewMode, ...(color && { color }) })
  return tab.id
}

/** An automatic title is not saved, because it would no longer follow its panes. */
const typedTitle = ({ title, customTitle }: Tab): string => (customTitle ? title : '')

function toLayoutNode(layout: Layout): LayoutNode {
  if (layout.type === 'pane') return { type: 'pane', paneId: layout.paneId, spec: paneSpecOf(paneOf(layout.paneId)) }
  const { direction, sizes, children } = layout
  return { type: 'split', direction, sizes, children: children.map(toLayoutNode) }
}

function paneSpecOf(pane: Pane): PaneSpec {
  if (pane.kind !== 'terminal') throw refusal(`A ${pane.kind} pane cannot be saved in a workspace`)
  const { target, protocol, title } = pane.spec
  const cwd = paneStatus(pane.paneId).workFolder
  if ('quick' in target) throw refusal('Quick-connect panes cannot be saved in a workspace')
  if ('serial' in target) {
    const { path, ...line } = target.serial
    return { kind: 'serial', path, title, line }
  }
  if ('local' in target) return { kind: 'local', shell: target.local.shell, title, cwd: cwd ?? target.local.cwd }
  if (protocol === 'local' || protocol === 'serial') throw refusal(`Unsupported host protocol ${protocol}`)
  return { kind: 'host', hostId: target.hostId, protocol, title, cwd }
}

function sessionSpecOf(spec: PaneSpec): TerminalSpec {
  const { title } = spec
  if (spec.kind === 'host') return { target: { hostId: spec.hostId }, protocol: spec.protocol, title }
  if (spec.kind === 'serial')
    return { target: { serial: { path: spec.path, ...DEFAULT_SERIAL_LINE, ...spec.line } }, protocol: 'serial', title }
  const { shell, cwd } = spec
  return {
    target: { local: { ...(shell && { shell }), ...(cwd && isSafeCwd(cwd, false) && { cwd }) } },
    protocol: 'local',
    title,
  }
}

const paneOf = (paneId: string): Pane => useTabsStore.getState().panes[paneId]!
const refusal = (message: string) => internalError('VALIDATION', message)
