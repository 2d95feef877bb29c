import { z } from 'zod'
import { Base, Id } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'
import { TabColor } from '../hosts/host-config.ts'
import { isSafeCwd } from './workspace-limits.ts'

/** An invalid start folder is ignored, so that it does not make the whole pane invalid. */
const cwdOf = (typed: boolean) =>
  z.preprocess(
    (value: string | undefined) => (typeof value === 'string' && isSafeCwd(value, typed) ? value : undefined),
    z.string().optional(),
  )

export const PaneSpec = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('host'),
    hostId: Id,
    protocol: z.enum(['ssh', 'telnet', 'mosh']),
    title: z.string().optional(),
    cwd: cwdOf(true),
    command: z.string().optional(),
  }),
  z.object({
    kind: z.literal('local'),
    shell: z.string().optional(),
    title: z.string().optional(),
    cwd: cwdOf(false),
    command: z.string().optional(),
  }),
  z.object({ kind: z.literal('serial'), path: z.string(), title: z.string().optional() }),
])
export type PaneSpec = z.infer<typeof PaneSpec>

export type LayoutNode =
  | { type: 'pane'; paneId: string; spec: PaneSpec }
  | { type: 'split'; direction: 'row' | 'column'; sizes: number[]; children: LayoutNode[] }
export const LayoutNode: z.ZodType<LayoutNode, LayoutNode> = z.discriminatedUnion('type', [
  z.object({ type: z.literal('pane'), paneId: z.string(), spec: PaneSpec }),
  z.object({
    type: z.literal('split'),
    direction: z.enum(['row', 'column']),
    sizes: z.array(z.number().positive()),
    get children() {
      return z.array(LayoutNode).min(2)
    },
  }),
])

/** Far more than a tab can have, but few enough to be parsed without a stack overflow. */
const MAX_DEPTH = 64

export const WorkspaceTab = z.object({
  title: z.string(),
  root: z.unknown().refine(isShallow, 'Too many splits inside each other').pipe(LayoutNode),
  viewMode: z.enum(['split', 'focus']),
  focusedPaneId: z.string(),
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

export function countPanes(node: LayoutNode): number {
  return node.type === 'pane' ? 1 : node.children.reduce((count, child) => count + countPanes(child), 0)
}

function isShallow(node: unknown, depth = MAX_DEPTH): boolean {
  if (typeof node !== 'object' || node === null || !('children' in node) || !Array.isArray(node.children)) return true
  return depth > 0 && node.children.every((child) => isShallow(child, depth - 1))
}
