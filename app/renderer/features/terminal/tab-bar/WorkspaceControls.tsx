/*
 * Renders the buttons at the right end of the tab bar for one tab, choosing them by the kind of
 * its focused pane and by the room left. WorkspaceControls builds the list of tools once and hands
 * it either to its own toolbar or, at density 2, to the tab menu, so both places show the same
 * states. Clicks go through runAction or tabs, and the pressed states come back from the stores.
 * Whether the tab menu is open lives in the shared terminal UI store, so code outside this
 * component can open it too.
 */
import { type ComponentProps, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import type { ActionId } from '#core-model/settings/shortcuts'
import { ariaKeyShortcuts } from '../../../commands/accelerators.ts'
import { runAction } from '../../../commands/actions.ts'
import { shortcutHintOf, shortcutOf, shortcutPlatform } from '../../../commands/shortcuts.ts'
import { isSftpTab } from '../../../frame/navigation.ts'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import {
  BroadcastIcon,
  type Icon,
  MoreIcon,
  PaletteIcon,
  SearchIcon,
  SidePanelIcon,
  SnippetsIcon,
  SparkleIcon,
  SplitIcon,
} from '../../../kit/icons.tsx'
import { keepFocus } from '../../../kit/layers/focus.ts'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { useSettings } from '../../../state/settings.ts'
import { useAiState } from '../../../workspace/ai/availability.ts'
import { useAiPanel } from '../../../workspace/ai/panel.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { type Tab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { useTerminalUi } from '../../../workspace/terminal-ui.ts'
import { TransfersToggle } from '../../sftp/transfers/TransfersToggle.tsx'
import { canBroadcast } from '../actions.ts'
import { keyboardTarget } from '../keyboard.ts'
import { entry, separator } from '../menu-entry.ts'
import { tabMenuEntries, useLiveEntries } from '../menus.ts'
import type { Density } from './density.ts'

/** A panel or bar beside the terminal. Its button runs an action. */
interface Tool {
  /**
   * Must be unique within the list, as it is the React key in the toolbar and part of the entry's
   * id in the tab menu.
   */
  action: ActionId
  /**
   * Holds no shortcut. The toolbar appends it with keys.label, while the menu passes it
   * separately.
   */
  label: string
  icon: Icon
  /**
   * Shown as a pressed button in the toolbar and as a checked entry in the menu.
   */
  isOn: boolean
}

/** Controls for the visible tab at the right end of the tab bar. Each shows its shortcut. */
export function WorkspaceControls({ tab, density }: { tab: Tab; density: Density }) {
  const { t } = useTranslation('terminal')
  const keys = useToolKeys()
  // The selector returns a boolean, so other changes to the panes do not render this again. A
  // focused pane that is missing from the store counts as no terminal.
  const isTerminal = useTabsStore(({ panes }) => panes[tab.focusedPaneId]?.kind === 'terminal')
  const hasFiles = useTabsStore(({ panes }) => isSftpTab(tab, panes))
  const tools = useTerminalTools(tab)
  // A tab whose focused pane is no terminal has neither toolbar nor folded tools, even at density
  // 2.
  const isFolded = density === 2
  const isCompact = density >= 1

  // Broadcast depends on the terminals of the whole tab, so it can be shown while a pane of
  // another kind has the focus; the tools and the split menu need a focused terminal. keepFocus is
  // bound to mouse down because that is when a browser moves the focus, before any click.
  return (
    <>
      {isTerminal && !isFolded && (
        <div role="toolbar" aria-label={t('workspaceChrome.tools')} className="flex gap-0.5 border-r pr-1">
          {tools.map(({ action, label, icon: Picture, isOn }) => (
            <IconButton
              key={action}
              size="sm"
              variant={isOn ? 'secondary' : 'text'}
              label={keys.label(label, action)}
              aria-pressed={isOn}
              aria-expanded={action === 'terminal.sidePanel' ? isOn : undefined}
              aria-keyshortcuts={keys.aria(action)}
              onMouseDown={keepFocus}
              onClick={() => runAction(action)}
              className={isOn ? 'text-primary' : 'text-muted'}
            >
              <Picture />
            </IconButton>
          ))}
        </div>
      )}
      {hasFiles && <TransfersToggle size="sm" />}
      {(tab.broadcast || tabOps.terminalPanesOf(tab.id).length > 0) && (
        <Control
          label={keys.label(t('workspaceChrome.broadcastLabel'), 'broadcast.toggle')}
          face={isCompact ? BroadcastIcon : t('workspaceChrome.broadcast')}
          variant={tab.broadcast ? 'primary' : undefined}
          aria-pressed={tab.broadcast}
          aria-keyshortcuts={keys.aria('broadcast.toggle')}
          disabled={!canBroadcast(tab)}
          onMouseDown={keepFocus}
          onClick={() => tabs.setBroadcast(tab.id, !tab.broadcast)}
        />
      )}
      {isTerminal && <SplitMenu isCompact={isCompact} />}
      <TabMenu tab={tab} foldedTools={isTerminal && isFolded ? tools : []} />
    </>
  )
}

function SplitMenu({ isCompact }: { isCompact: boolean }) {
  const { t } = useTranslation('terminal')
  const keys = useToolKeys()
  // The label names the keys only if both directions have a shortcut; with just one, that one
  // still appears beside its menu entry.
  const [right, down] = [keys.hint('pane.splitRight'), keys.hint('pane.splitDown')]
  const label = t('workspaceChrome.splitLabel')
  return (
    <Menu
      align="end"
      returnFocus={keyboardTarget}
      items={[
        { ...entry('right', t('menu.splitRight'), () => runAction('pane.splitRight')), shortcut: right },
        { ...entry('down', t('menu.splitDown'), () => runAction('pane.splitDown')), shortcut: down },
      ]}
      trigger={
        <Control
          label={right && down ? t('workspaceChrome.splitKeys', { label, right, down }) : label}
          face={isCompact ? SplitIcon : t('workspaceChrome.split')}
          aria-keyshortcuts={keys.aria('pane.splitRight', 'pane.splitDown')}
        />
      }
    />
  )
}

function TabMenu({ tab, foldedTools }: { tab: Tab; foldedTools: Tool[] }) {
  const { t } = useTranslation('terminal')
  const keys = useToolKeys()
  const isOpen = useTerminalUi(({ tabMenuOpen }) => tabMenuOpen)
  // The open state outlives this component in the store. Without this reset, a menu that was open
  // at unmount would be open again at the next mount.
  useEffect(() => () => useTerminalUi.setState({ tabMenuOpen: false }), [])

  // Folded tools come first, and the separator is added only with them, so that the menu never
  // starts with a line.
  const items = useLiveEntries(isOpen, () => [
    ...foldedTools.map(({ action, label, isOn }) => ({
      ...entry(`tool-${action}`, label, () => runAction(action)),
      shortcut: keys.hint(action),
      checked: isOn,
    })),
    ...(foldedTools.length > 0 ? [separator('tools-sep')] : []),
    ...tabMenuEntries(t, tab),
  ])

  // Opening through the trigger clears tabMenuFrom, so the focus later goes to keyboardTarget.
  // Code that opens the menu through the store can leave an element there to return to. Closing
  // does not touch it, since returnFocus still has to read it.
  return (
    <Menu
      align="end"
      items={items}
      open={isOpen}
      onOpenChange={(tabMenuOpen) => useTerminalUi.setState({ tabMenuOpen, ...(tabMenuOpen && { tabMenuFrom: null }) })}
      returnFocus={() => useTerminalUi.getState().tabMenuFrom ?? keyboardTarget()}
      trigger={
        <Control
          label={keys.label(t('workspaceChrome.tabMenu'), 'tab.menu')}
          face={MoreIcon}
          aria-keyshortcuts={keys.aria('tab.menu')}
        />
      }
    />
  )
}

/**
 * The label is the accessible name in both forms; the type of face decides between them.
 */
type ControlProps = ComponentProps<'button'> & Pick<ButtonProps, 'variant'> & { label: string; face: Icon | string }

/** Shows a text if there is room, else an icon. */
function Control({ label, face: Face, ...button }: ControlProps) {
  // Face has a capital because JSX takes a lower-case tag for an HTML element. The remaining props
  // are spread last, so a className from the caller replaces the muted colour.
  return typeof Face === 'string' ? (
    <Button size="sm" aria-label={label} title={label} {...button}>
      {Face}
    </Button>
  ) : (
    <IconButton size="sm" label={label} className={button.variant ? undefined : 'text-muted'} {...button}>
      <Face />
    </IconButton>
  )
}

function useTerminalTools({ focusedPaneId }: Tab): Tool[] {
  const { t } = useTranslation('terminal')
  const { findPaneId, sidePanelOpen, sidePanelTab } = useTerminalUi()
  // Both conditions count, because a tab can be selected in a closed panel. With the panel open on
  // themes, Themes and Side panel are on and Snippets is off.
  const shows = (tab: typeof sidePanelTab) => sidePanelOpen && sidePanelTab === tab
  const ai = useAiState()
  const aiLabel = t(ai === 'needs-setup' ? 'ai.setupEntry' : 'workspaceChrome.ai')
  const showsAi = useAiPanel(({ panel }) => panel !== null)
  // The order here is the order in the toolbar and in the menu. Find is on only if the search
  // belongs to the focused pane, not to another pane of the tab.
  return [
    { action: 'terminal.snippets', label: t('workspaceChrome.snippets'), icon: SnippetsIcon, isOn: shows('snippets') },
    ...(ai === 'off' ? [] : [{ action: 'terminal.ai' as const, label: aiLabel, icon: SparkleIcon, isOn: showsAi }]),
    { action: 'terminal.find', label: t('workspaceChrome.find'), icon: SearchIcon, isOn: findPaneId === focusedPaneId },
    { action: 'terminal.themes', label: t('workspaceChrome.themes'), icon: PaletteIcon, isOn: shows('themes') },
    { action: 'terminal.sidePanel', label: t('workspaceChrome.sidePanel'), icon: SidePanelIcon, isOn: sidePanelOpen },
  ]
}

/**
 * Reads the settings through a hook, so that labels and hints follow a changed shortcut.
 */
function useToolKeys() {
  const { t } = useTranslation('terminal')
  const { settings } = useSettings()
  const hint = (action: ActionId) => shortcutHintOf(settings, action)
  return {
    hint,
    label(label: string, action: ActionId): string {
      const keys = hint(action)
      // An action without a shortcut keeps its plain label.
      return keys ? t('workspaceChrome.withShortcut', { label, keys }) : label
    },
    // Takes several actions because the split button stands for two.
    aria: (...actions: ActionId[]) =>
      ariaKeyShortcuts(shortcutPlatform(), ...actions.map((action) => shortcutOf(settings, action))),
  }
}
