import { z } from 'zod'
import { Base, Id } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'
import { SerialParams } from '../connect/session-request.ts'
import { TabColor } from '../hosts/host-config.ts'
import { isSafeCwd } from './workspace-limits.ts'

/** An invalid start folder is ignored, so that it does not make the whole pane invalid. */
const cwdOf = (typed: boolean) =>
  z.preprocess(
    (value: string | undefined) => (typeof value === 'string' && isSafeCwd(value, typed) ? value : undefined),
    boundedText(4096).optional(),
  )

export const PaneSpec = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('host'),
    hostId: Id,
    /** The vault of the host, if it is a shared one. Records of earlier versions lack it. */
    vaultId: Id.optional().catch(undefined),
    protocol: z.enum(['ssh', 'telnet', 'mosh']),
    title: boundedText(4096).optional(),
    cwd: cwdOf(true),
    command: boundedText(65_536).optional(),
  }),
  z.object({
    kind: z.literal('local'),
    shell: boundedText(4096).optional(),
    title: boundedText(4096).optional(),
    cwd: cwdOf(false),
    command: boundedText(65_536).optional(),
  }),
  z.object({
    kind: z.literal('serial'),
    path: boundedText(4096),
    title: boundedText(4096).optional(),
    /** Records of earlier versions lack it. */
    line: SerialParams.omit({ path: true }).optional().catch(undefined),
  }),
])
export type PaneSpec = z.infer<typeof PaneSpec>

/** Far more than a tab can have, but few enough to be parsed without a stack overflow, and to be opened. */
const MAX_DEPTH = 64
const MAX_NODES = 1024

export type LayoutNode =
  | { type: 'pane'; paneId: string; spec: PaneSpec }
  | { type: 'split'; direction: 'row' | 'column'; sizes: number[]; children: LayoutNode[] }
export const LayoutNode: z.ZodType<LayoutNode, LayoutNode> = z.discriminatedUnion('type', [
  z.object({ type: z.literal('pane'), paneId: boundedText(256), spec: PaneSpec }),
  z.object({
    type: z.literal('split'),
    direction: z.enum(['row', 'column']),
    sizes: z.array(z.number().positive()).max(MAX_NODES),
    get children() {
      return z.array(LayoutNode).min(2)
    },
  }),
])

export const WorkspaceTab = z.object({
  title: boundedText(4096),
  root: z
    .unknown()
    .refine((root) => countNodes(root) <= MAX_NODES, 'Too many panes, or too many splits inside each other')
    .pipe(LayoutNode),
  viewMode: z.enum(['split', 'focus']),
  focusedPaneId: boundedText(256),
  /** The colour of this tab. If omitted, the tab has its host's colour. */
  color: TabColor.optional().catch(undefined),
})
export type WorkspaceTab = z.infer<typeof WorkspaceTab>

export const WorkspaceTemplate = Base.extend({
  type: z.literal('workspace_template'),
  name: boundedText(256).min(1),
  tabs: z.array(WorkspaceTab).min(1).max(32),
})
export type WorkspaceTemplate = z.infer<typeof WorkspaceTemplate>

type HostPane = Extract<PaneSpec, { kind: 'host' }>

export function withHostsOf(template: WorkspaceTemplate, change: (pane: HostPane) => HostPane): WorkspaceTemplate {
  const changed = (node: LayoutNode): LayoutNode => {
    if (node.type === 'split') return { ...node, children: node.children.map(changed) }
    return node.spec.kind === 'host' ? { ...node, spec: change(node.spec) } : node
  }
  return { ...template, tabs: template.tabs.map((tab) => ({ ...tab, root: changed(tab.root) })) }
}

export function hostsOf(template: WorkspaceTemplate): HostPane[] {
  const found: HostPane[] = []
  withHostsOf(template, (pane) => {
    found.push(pane)
    return pane
  })
  return found
}

export function countPanes(node: LayoutNode): number {
  return node.type === 'pane' ? 1 : node.children.reduce((count, child) => count + countPanes(child), 0)
}

/** Infinite if the splits are too deep. */
function countNodes(node: unknown, depth = MAX_DEPTH): number {
  if (typeof node !== 'object' || node === null || !('children' in node) || !Array.isArray(node.children)) return 1
  if (depth === 0) return Infinity
  return node.children.reduce((count: number, child) => count + countNodes(child, depth - 1), 1)
}
