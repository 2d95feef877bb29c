import { VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { LayoutNode, PaneSpec, WorkspaceTab } from '#core-model/records/workspace'
import { isSafeCwd } from '#core-model/records/workspace-limits'
import { type Layout, leaf, leafIds, removePane } from './layout.ts'
import { type Pane, type TerminalSpec, terminalPane } from './panes.ts'
import { restoreSpecs } from './restore-specs.ts'
import { paneStatus } from './status.ts'
import { insertTab, mustTab, replaceTab, useTabsStore } from './tabs-store.ts'

// Tabs in the format of templates and of the last session. Saved tabs are compared as JSON, so every record here must
// be written with its fields in the same order.

type FolderOf = (paneId: string) => string | undefined

/** The saved format does not include the parameters of a serial line. */
export const DEFAULT_SERIAL_LINE = { baud: 115_200, dataBits: 8, stopBits: '1', parity: 'none', flow: 'none' } as const

/** Throws if one of its panes cannot be saved. */
export function toWorkspaceTab(tabId: string): WorkspaceTab {
  const { title, layout, viewMode, focusedPaneId } = mustTab(tabId)
  return { title, root: toLayoutNode(layout, liveFolder), viewMode, focusedPaneId }
}

/** Leaves out panes that cannot be saved; null if none is left. */
export function toSavableWorkspaceTab(tabId: string): WorkspaceTab | null {
  const { title, layout: whole, viewMode, focusedPaneId, color } = mustTab(tabId)
  const layout = leafIds(whole)
    .filter((paneId) => !isSavable(paneOf(paneId)))
    .reduce<Layout | null>((rest, paneId) => rest && removePane(rest, paneId), whole)
  if (!layout) return null
  const kept = leafIds(layout)
  return {
    title,
    // A pane that still waits to be connected keeps its saved folder.
    root: toLayoutNode(layout, (paneId) => liveFolder(paneId) ?? restoreSpecs.get(paneId)?.cwd),
    viewMode,
    focusedPaneId: kept.includes(focusedPaneId) ? focusedPaneId : kept[0]!,
    ...(color && { color }),
  }
}

export const isSavable = (pane: Pane): boolean => pane.kind === 'terminal' && !('quick' in pane.spec.target)

/** Opens the tabs after the active one. Returns their ids. */
export const openWorkspaceTabs = (saved: readonly WorkspaceTab[]): string[] => saved.map(openWorkspaceTab)

function openWorkspaceTab({ title, root, viewMode, focusedPaneId, color }: WorkspaceTab): string {
  const open = useTabsStore.getState().panes
  const added: Pane[] = []
  let focus: string | undefined

  function toLayout(node: LayoutNode): Layout {
    if (node.type === 'split') return { ...node, children: node.children.map(toLayout) }
    const isTaken = node.paneId in open || added.some(({ paneId }) => paneId === node.paneId)
    const paneId = isTaken ? newId() : node.paneId
    const { spec } = node
    added.push(terminalPane(sessionSpecOf(spec), open, paneId))
    if (node.paneId === focusedPaneId) focus ??= paneId
    if (spec.kind === 'host' && spec.cwd && isSafeCwd(spec.cwd, true)) restoreSpecs.set(paneId, spec)
    return leaf(paneId)
  }

  const layout = toLayout(root)
  const tab = mustTab(insertTab(layout, added, focus))
  const customTitle = title.trim() !== '' && title.trim() !== tab.title
  replaceTab({ ...tab, title, customTitle, viewMode, ...(color && { color }) })
  return tab.id
}

function toLayoutNode(layout: Layout, folderOf: FolderOf): LayoutNode {
  if (layout.type === 'pane')
    return { type: 'pane', paneId: layout.paneId, spec: paneSpecOf(paneOf(layout.paneId), folderOf(layout.paneId)) }
  const { direction, sizes, children } = layout
  return { type: 'split', direction, sizes, children: children.map((child) => toLayoutNode(child, folderOf)) }
}

function paneSpecOf(pane: Pane, cwd: string | undefined): PaneSpec {
  if (pane.kind !== 'terminal') throw refusal(`A ${pane.kind} pane cannot be saved in a workspace`)
  const { target, protocol, title } = pane.spec
  if ('quick' in target) throw refusal('Quick-connect panes cannot be saved in a workspace')
  if ('serial' in target) return { kind: 'serial', path: target.serial.path, title }
  if ('local' in target) return { kind: 'local', shell: target.local.shell, title, cwd: cwd ?? target.local.cwd }
  if (protocol === 'local' || protocol === 'serial') throw refusal(`Unsupported host protocol ${protocol}`)
  return { kind: 'host', hostId: target.hostId, protocol, title, cwd }
}

function sessionSpecOf(spec: PaneSpec): TerminalSpec {
  const { title } = spec
  if (spec.kind === 'host') return { target: { hostId: spec.hostId }, protocol: spec.protocol, title }
  if (spec.kind === 'serial')
    return { target: { serial: { path: spec.path, ...DEFAULT_SERIAL_LINE } }, protocol: 'serial', title }
  const { shell, cwd } = spec
  return {
    target: { local: { ...(shell && { shell }), ...(cwd && isSafeCwd(cwd, false) && { cwd }) } },
    protocol: 'local',
    title,
  }
}

const paneOf = (paneId: string): Pane => useTabsStore.getState().panes[paneId]!
const liveFolder: FolderOf = (paneId) => paneStatus(paneId).cwd || undefined
const refusal = (message: string) => new VelmarchError('VALIDATION', message)
