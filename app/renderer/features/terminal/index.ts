import { registerOverlay, registerTabRenderer } from '../../frame/registry.ts'
import { installTerminalRuntime } from '../../workspace/runtime/install.ts'
import { registerTerminalActions } from './actions.ts'
import { TerminalDialogs } from './dialogs/TerminalDialogs.tsx'
import { followHostTitles } from './host-titles.ts'
import { TabWorkspace } from './TabWorkspace.tsx'

registerTabRenderer(TabWorkspace)
registerOverlay({ id: 'terminal-dialogs', order: 50, component: TerminalDialogs })
installTerminalRuntime()
registerTerminalActions()
followHostTitles()
