import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav, registerOverlay, registerPaneSlot } from '../../frame/registry.ts'
import { SnippetsIcon } from '../../kit/icons.tsx'
import { entitiesQuery } from '../../state/queries.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { SnippetEditorHost } from './editor/SnippetEditorHost.tsx'
import { MacroBar, followMacros } from './MacroBar.tsx'
import { followFleetRuns } from './runs/store.ts'
import { TerminalRunBar, followStartups, followTerminalRuns } from './runs/TerminalRunBar.tsx'

/** Returns the function that undoes it. */
export function registerSnippetsFeature(): () => void {
  return stopAll(
    registerNav({
      id: 'snippets',
      titleKey: 'common:nav.snippets',
      order: 50,
      icon: SnippetsIcon,
      component: lazyNamed(() => import('./SnippetsScreen.tsx'), 'SnippetsScreen'),
      lists: [readAhead(entitiesQuery('snippet')), readAhead(entitiesQuery('snippet_package'))],
    }),
    registerOverlay({ id: 'snippet-editor', order: 60, component: SnippetEditorHost }),
    registerPaneSlot({ id: 'macro', slot: 'overlay', order: 50, component: MacroBar }),
    registerPaneSlot({ id: 'terminal-run', slot: 'overlay', order: 51, component: TerminalRunBar }),
    followFleetRuns(),
    followTerminalRuns(),
    followStartups(),
    followMacros(),
  )
}
