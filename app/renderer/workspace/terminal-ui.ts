import { create } from 'zustand'

export type SidePanelTab = 'snippets' | 'history' | 'themes'

interface TerminalUi {
  /** The pane whose find bar is open. */
  findPaneId: string | null
  sidePanelOpen: boolean
  sidePanelTab: SidePanelTab
  /** A key has opened the panel, which then gets the focus. */
  sidePanelTakesFocus: boolean
  /** The pane whose appearance is being edited. */
  appearancePaneId: string | null
  /** Tabs that are selected together in the tab bar. */
  selectedTabIds: string[]
  renamingTabId: string | null
  tabMenuOpen: boolean
  /** The element to focus when the tab menu closes. */
  tabMenuFrom: HTMLElement | null
}

/** What is open on the terminal screen of this window. None of it is saved. */
export const useTerminalUi = create<TerminalUi>(() => ({
  findPaneId: null,
  sidePanelOpen: false,
  sidePanelTab: 'snippets',
  sidePanelTakesFocus: false,
  appearancePaneId: null,
  selectedTabIds: [],
  renamingTabId: null,
  tabMenuOpen: false,
  tabMenuFrom: null,
}))
const { getState, setState } = useTerminalUi

export const setFindPane = (findPaneId: string | null): void => setState({ findPaneId })
export const showSessionAppearance = (appearancePaneId: string | null): void => setState({ appearancePaneId })

export const toggleSidePanel = (sidePanelOpen = !getState().sidePanelOpen): void => setState({ sidePanelOpen })
export const openSidePanel = (sidePanelTab: SidePanelTab): void => setState({ sidePanelOpen: true, sidePanelTab })

export function toggleSidePanelTab(tab: SidePanelTab): void {
  const { sidePanelOpen, sidePanelTab } = getState()
  if (sidePanelOpen && sidePanelTab === tab) toggleSidePanel(false)
  else openSidePanel(tab)
}

export function toggleTabMenu(): void {
  if (getState().tabMenuOpen) return setState({ tabMenuOpen: false })
  const { activeElement: focused, body } = document
  setState({ tabMenuOpen: true, tabMenuFrom: focused instanceof HTMLElement && focused !== body ? focused : null })
}
