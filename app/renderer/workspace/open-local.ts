import { currentSettings } from '../state/settings.ts'
import { tabs } from './tabs.ts'

/** Opens a new tab and returns the pane's id. Uses the system's default shell if none is set. */
export function openLocalTerminal(shell = currentSettings().localShellPath): string {
  return tabs.openSession({ protocol: 'local', target: { local: shell ? { shell } : {} } })
}
