import { create } from 'zustand'
import { readStored, writeStored } from './storage.ts'

const SIDEBAR_KEY = 'velmarch.sidebar.collapsed'

interface UiStore {
  /** Null for the default destination. */
  activeNav: string | null
  /** Whether the content area shows the destination's screen or the active tab. */
  view: 'nav' | 'tabs'
  paletteOpen: boolean
  /** The most recent one is last. */
  modals: string[]
  /** The section that the settings screen should open, which then clears this. */
  settingsSection: string | null
  settingsCategory: string
  /** The group that the hosts screen last showed, for whoever returns from a terminal. Null for the top level. */
  hostsFolderId: string | null
  /** Null until the person chooses: then the window's width decides. */
  sidebarCollapsed: boolean | null
  setActiveNav: (id: string) => void
  showTabs: () => void
  /** Returns to the screen that was shown before the tabs. */
  showNav: () => void
  setPaletteOpen: (open: boolean) => void
  openModal: (id: string) => void
  closeModal: (id: string) => void
  setSettingsSection: (id: string | null) => void
  setSettingsCategory: (id: string) => void
  setSidebarCollapsed: (collapsed: boolean) => void
}

export const useUiStore = create<UiStore>((set) => ({
  activeNav: null,
  view: 'nav',
  paletteOpen: false,
  modals: [],
  settingsSection: null,
  settingsCategory: 'appearance',
  hostsFolderId: null,
  sidebarCollapsed: readSidebarPreference(),
  setActiveNav: (activeNav) => set({ activeNav, view: 'nav' }),
  showTabs: () => set({ view: 'tabs' }),
  showNav: () => set({ view: 'nav' }),
  setPaletteOpen: (paletteOpen) => set({ paletteOpen }),
  openModal: (id) => set(({ modals }) => ({ modals: [...modals.filter((open) => open !== id), id] })),
  closeModal: (id) => set(({ modals }) => ({ modals: modals.filter((open) => open !== id) })),
  setSettingsSection: (settingsSection) => set({ settingsSection }),
  setSettingsCategory: (settingsCategory) => set({ settingsCategory }),
  setSidebarCollapsed: (sidebarCollapsed) => set({ sidebarCollapsed }),
}))

export const writeSidebarPreference = (collapsed: boolean): void => writeStored(SIDEBAR_KEY, collapsed ? '1' : '0')

function readSidebarPreference(): boolean | null {
  const stored = readStored(SIDEBAR_KEY, ['0', '1'])
  return stored ? stored === '1' : null
}
