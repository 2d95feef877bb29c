import type { QueryClient } from '@tanstack/react-query'
import type { ComponentType } from 'react'
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { PromptKind, PromptResponse } from '#core-model/connect/prompts'
import type { TextKey } from '../i18n/keys.ts'
import type { Prompt } from '../state/prompts.ts'
import type { DialogOf, WorkspaceDialog } from '../workspace/dialogs.ts'
import type { Pane, TerminalPane } from '../workspace/panes.ts'
import type { Tab } from '../workspace/tabs-store.ts'

/** A destination of the sidebar. */
export interface NavItem {
  id: string
  titleKey: TextKey
  order: number
  /** "top" by default. */
  placement?: 'top' | 'bottom'
  icon: ComponentType<{ className?: string }>
  component?: ComponentType
  /** Read what its screen lists, before somebody opens it. Made by `readAhead`. */
  lists?: readonly ((client: QueryClient) => Promise<void>)[]
  /** Represents the tabs: choosing it returns to the most recent one. */
  workspace?: boolean
  /** Its pages are the tabs of this kind; `openTab` opens the first one. */
  tabScope?: 'sftp'
  openTab?: () => void
  /** The number on its button; 0 shows none. */
  useBadge?: () => number
}

/** An overlay, or a tool of the title bar. */
export interface Entry {
  id: string
  order: number
  component: ComponentType
}

export interface PaneProps<Kind extends Pane['kind'] = Pane['kind']> {
  pane: Extract<Pane, { kind: Kind }>
  tabId: string
  active: boolean
}

export interface PromptProps<Kind extends PromptKind = PromptKind> {
  prompt: Prompt<Kind>
  /** Must be called exactly once. */
  respond: (response: PromptResponse<Kind>) => void
}

/** Each dialog handles its record itself, and always calls `close` at the end, which removes it from the queue. */
export type QueuedProps<Kind extends WorkspaceDialog['kind'] = WorkspaceDialog['kind']> = DialogOf<Kind> & {
  close: () => void
}

export interface PaneSlotProps {
  pane: TerminalPane
  tab: Tab
  isFocused: boolean
}

/** A component that a feature shows in every visible terminal pane. */
export interface PaneSlotEntry {
  id: string
  /**
   * "header" is among the header's badges, "strip" a row below it, and "side" a column to the right of the terminal. An
   * "overlay" positions itself over the terminal, above those of a lower order, and handles the keys typed in it.
   */
  slot: 'header' | 'strip' | 'side' | 'overlay'
  order: number
  component: ComponentType<PaneSlotProps>
}

const navItems = new Map<string, NavItem>()
const overlays = new Map<string, Entry>()
const titleBarTools = new Map<string, Entry>()
const panes = new Map<string, unknown>()
const prompts = new Map<string, unknown>()
const dialogs = new Map<string, unknown>()
const paneSlots = new Map<string, PaneSlotEntry>()
const tabStrip = new Map<'only', ComponentType>()
const tabRenderer = new Map<'only', ComponentType<{ tabId?: string }>>()

const useVersion = create(() => ({ version: 0 }))

// The frame knows no feature by name: each registers itself here while it loads. Every function returns its undo.
export const registerNav = (item: NavItem) => register(navItems, item.id, item)
export const registerOverlay = (entry: Entry) => register(overlays, entry.id, entry)
export const registerTitleBarTool = (id: string, order: number, component: ComponentType) =>
  register(titleBarTools, id, { id, order, component })
export const registerPane = <Kind extends Pane['kind']>(kind: Kind, component: ComponentType<PaneProps<Kind>>) =>
  register(panes, kind, component)
export const registerPrompt = <Kind extends PromptKind>(kind: Kind, component: ComponentType<PromptProps<Kind>>) =>
  register(prompts, kind, component)
export const registerDialog = <Kind extends WorkspaceDialog['kind']>(
  kind: Kind,
  component: ComponentType<QueuedProps<Kind>>,
) => register(dialogs, kind, component)
export const registerPaneSlot = (entry: PaneSlotEntry) => register(paneSlots, entry.id, entry)
export const registerTabStrip = (component: ComponentType) => register(tabStrip, 'only', component)
/** Stays mounted, without a `tabId`, while another screen is shown. */
export const registerTabRenderer = (component: ComponentType<{ tabId?: string }>) =>
  register(tabRenderer, 'only', component)

export const getNav = (id: string): NavItem | undefined => navItems.get(id)
export const getNavItems = (): NavItem[] => inOrder(navItems)
export const getOverlays = (): Entry[] => inOrder(overlays)
export const getTitleBarTools = (): Entry[] => inOrder(titleBarTools)
export const getPane = (kind: Pane['kind']) => panes.get(kind) as ComponentType<PaneProps> | undefined
export const getPrompt = (kind: PromptKind) => prompts.get(kind) as ComponentType<PromptProps> | undefined
export const getDialog = (kind: WorkspaceDialog['kind']) => dialogs.get(kind) as ComponentType<QueuedProps> | undefined
export const getPaneSlot = (slot: PaneSlotEntry['slot']) => inOrder(paneSlots).filter((entry) => entry.slot === slot)
export const getTabStrip = () => tabStrip.get('only')
export const getTabRenderer = () => tabRenderer.get('only')

export function defaultNavId(items = getNavItems()): string | undefined {
  return (items.find(({ placement }) => placement !== 'bottom') ?? items[0])?.id
}

export const subscribeRegistry = (listener: () => void): (() => void) => useVersion.subscribe(listener)

/** Re-renders the component only when the value has changed. */
export const useRegistered = <Value>(read: () => Value): Value => useVersion(useShallow(read))

/** The last registration for a key wins, and stays when an earlier one is undone. */
function register<Key, Value>(entries: Map<Key, Value>, key: Key, value: Value): () => void {
  const announce = () => useVersion.setState(({ version }) => ({ version: version + 1 }))
  entries.set(key, value)
  announce()
  return () => {
    if (entries.get(key) !== value) return
    entries.delete(key)
    announce()
  }
}

function inOrder<Item extends { id: string; order: number }>(entries: Map<string, Item>): Item[] {
  return [...entries.values()].sort((a, b) => a.order - b.order || (a.id < b.id ? -1 : 1))
}
