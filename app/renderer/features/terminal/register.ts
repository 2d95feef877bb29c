/*
 * Connects the terminal feature to the frame: tab renderer and strip, runtime, actions, find bar,
 * menu entries and dialogs. Every registration runs during the one call, and what each returns is
 * handed to stopAll, so the caller holds a single function that takes the whole feature down
 * again. Most dialogs are imported with this module, while three are given as import functions,
 * which keeps their modules out of the static imports.
 */
import { lazyNamed } from '../../frame/lazy.ts'
import {
  registerDialog,
  registerOverlay,
  registerPaneSlot,
  registerTabRenderer,
  registerTabStrip,
} from '../../frame/registry.ts'
import { useSettings } from '../../state/settings.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { appearanceMenuEntry, smartHighlightMenuEntry } from '../../workspace/appearance-menu.ts'
import { useSessionAppearanceStore } from '../../workspace/appearance.ts'
import { installTerminalRuntime } from '../../workspace/runtime/install.ts'
import { registerSessionMenuEntries } from '../../workspace/session-menu-entries.ts'
import { registerTerminalActions } from './actions.ts'
import {
  BroadcastDialog,
  LinkDialog,
  Osc52Dialog,
  PasteDialog,
  SharedSnippetDialog,
  TelnetWarningDialog,
  TerminalDialogs,
  TypeAnywayDialog,
} from './dialogs/Questions.tsx'
import { SaveHostDialog, SaveTemplateDialog } from './dialogs/SaveDialogs.tsx'
import { TemplatesDialog } from './dialogs/TemplatesDialog.tsx'
import { FindBar } from './FindBar.tsx'
import { TabBar } from './tab-bar/TabBar.tsx'
import { TabWorkspace } from './TabWorkspace.tsx'

/** Registers tabs with working terminals, without any add-ons. Returns the function that undoes it. */
export function registerTerminalWorkspace(): () => void {
  // Arguments are evaluated from left to right, so the registrations happen in the order written.
  // A new one has to stand inside this call, or its undo function is lost and it survives the
  // teardown.
  return stopAll(
    registerTabRenderer(TabWorkspace),
    registerTabStrip(TabBar),
    installTerminalRuntime(),
    registerTerminalActions(),

    registerPaneSlot({ id: 'find', slot: 'overlay', order: 60, component: FindBar }),

    registerSessionMenuEntries({
      order: 20,
      menus: ['session', 'tab'],
      // Being listed for 'tab' too, this entry also reaches the menu of a tab, for the terminal
      // focused there.
      entriesFor: ({ paneId }) => [appearanceMenuEntry(paneId)],
    }),
    registerSessionMenuEntries({
      order: 30,
      menus: ['session'],
      // Offered in the session menu alone, so the menu of a tab does not show it.
      entriesFor: ({ paneId }) => [smartHighlightMenuEntry(paneId)],
      // Two stores are watched for this entry, the appearance of sessions and the general
      // settings. Joining both with stopAll gives the caller one function that ends both
      // subscriptions; returning just one of them would leave the other listening.
      subscribe: (listener) => stopAll(useSessionAppearanceStore.subscribe(listener), useSettings.subscribe(listener)),
    }),

    registerOverlay({ id: 'terminal-dialogs', order: 50, component: TerminalDialogs }),
    registerDialog('paste', PasteDialog),
    registerDialog('typeAnyway', TypeAnywayDialog),
    registerDialog('osc52', Osc52Dialog),
    registerDialog('link', LinkDialog),
    registerDialog('broadcast', BroadcastDialog),
    registerDialog('sharedSnippet', SharedSnippetDialog),
    registerDialog('telnetWarning', TelnetWarningDialog),
    registerDialog('saveHost', SaveHostDialog),
    registerDialog('saveTemplate', SaveTemplateDialog),
    registerDialog('templates', TemplatesDialog),
    registerDialog(
      'saveSnippet',
      lazyNamed(() => import('./dialogs/SaveSnippetDialog.tsx'), 'SaveSnippetDialog'),
    ),
    registerDialog(
      'serial',
      lazyNamed(() => import('./dialogs/SerialDialog.tsx'), 'SerialDialog'),
    ),
    registerDialog(
      'shortcuts',
      lazyNamed(() => import('./dialogs/ShortcutsEditor.tsx'), 'ShortcutsEditor'),
    ),
  )
}
