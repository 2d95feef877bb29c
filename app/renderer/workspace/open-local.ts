import { currentSettings } from '../state/settings.ts'
import { tabs } from './tabs.ts'

/** In a new tab; gives the pane's id. Without a shell chosen, the system's own. */
export function openLocalTerminal(shell = currentSettings().localShellPath): string {
  return tabs.openSession({ protocol: 'local', target: { local: shell ? { shell } : {} } })
}
