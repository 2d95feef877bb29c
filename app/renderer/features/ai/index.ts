/*
 * Plugs the AI feature into the app by registering its overlays, dialog, terminal add-on, action
 * and menu entries. It exports nothing, so it has to be imported for its side effects.
 */
import { registerAction } from '../../commands/actions.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { registerDialog, registerOverlay } from '../../frame/registry.ts'
import { useSettings } from '../../state/settings.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { registerSessionMenuEntries } from '../../workspace/session-menu-entries.ts'
import { AiPanelHost, AiPreviewHost, toggleAiPanel } from './overlays.tsx'
import { emptyPromptAddon } from './empty-prompt.ts'
import { aiMenuEntries } from './menu.ts'

registerOverlay({ id: 'ai-panel', order: 48, component: AiPanelHost })
// Above the panel and the snippet editor, which both send requests.
registerOverlay({ id: 'ai-preview', order: 70, component: AiPreviewHost })
// The dynamic import keeps the dialog's code out of what this module loads at once.
registerDialog(
  'aiInsert',
  lazyNamed(() => import('./AiInsertDialog.tsx'), 'AiInsertDialog'),
)
registerTerminalAddon(emptyPromptAddon)
registerAction('terminal.ai', toggleAiPanel)
registerSessionMenuEntries({
  order: 80,
  menus: ['session', 'tab'],
  // Built from the state at the time of the call, so a settings change has to be passed on through
  // `subscribe`.
  entriesFor: ({ paneId }) => aiMenuEntries(paneId),
  subscribe: (listener) => useSettings.subscribe(listener),
})
