/*
 * Lays out the side panel with its three tabs: snippets, history and themes. The chosen tab lives
 * in the terminal UI store, so it is not lost with this component. The pane passed to the sections
 * is looked up from the tab's focused pane at each render, so they follow the focus.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Tabs } from '../../../kit/controls/Tabs.tsx'
import { CloseIcon } from '../../../kit/icons.tsx'
import { holdToastRightInset } from '../../../kit/layers/toast.ts'
import { type Tab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { openSidePanel, toggleSidePanel, useTerminalUi } from '../../../workspace/terminal-ui.ts'
import { returnKeyboard } from '../keyboard.ts'
import { HistorySection } from './HistorySection.tsx'
import { SnippetsSection } from './SnippetsSection.tsx'
import { ThemesSection } from './ThemesSection.tsx'

/** A panel beside the panes of a tab. It works on the focused terminal. */
export function SidePanel({ tab }: { tab: Tab }) {
  const { t } = useTranslation('terminal')
  const chosen = useTerminalUi(({ sidePanelTab }) => sidePanelTab)
  const focused = useTabsStore(({ panes }) => panes[tab.focusedPaneId])
  // A focused pane of another kind gives `undefined`, which each section has to accept.
  const pane = focused?.kind === 'terminal' ? focused : undefined
  // The panel is at most 20rem wide (`w-80`), so 21rem leaves 1rem between it and the toasts. What
  // the call returns becomes the effect's cleanup.
  useEffect(() => holdToastRightInset('21rem'), [])

  const sections = [
    { value: 'snippets', label: t('side.snippets'), content: <SnippetsSection pane={pane} /> },
    { value: 'history', label: t('side.history'), content: <HistorySection pane={pane} /> },
    { value: 'themes', label: t('side.themes'), content: <ThemesSection tab={tab} pane={pane} /> },
  ] as const

  // The close button has the focus when it is clicked, so the keyboard has to be given back
  // explicitly.
  function close(): void {
    toggleSidePanel(false)
    returnKeyboard()
  }

  return (
    <aside
      aria-label={t('side.title')}
      className="relative grid w-80 max-w-1/2 shrink-0 grid-cols-1 grid-rows-1 border-l bg-surface *:*:first:px-2"
    >
      <Tabs aria-label={t('side.title')} items={sections} value={chosen} onValueChange={openSidePanel} />
      <IconButton label={t('side.close')} onClick={close} className="absolute top-1 right-1 size-6 text-muted *:px-0!">
        <CloseIcon className="size-3.5" />
      </IconButton>
    </aside>
  )
}
