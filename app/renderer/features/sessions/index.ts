/*
 * Adds the sessions destination to the navigation as a side effect of being imported. The screen
 * is loaded lazily, while the badge hook is part of this module and adds up terminals and file
 * connections from two stores.
 */
import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav } from '../../frame/registry.ts'
import { SessionsIcon } from '../../kit/icons.tsx'
import { entitiesQuery } from '../../state/queries.ts'
import { useFileConnections } from '../../workspace/files/connections.ts'
import { STATE_WORDS, useWorkspaceStatus } from '../../workspace/status.ts'

/**
 * These are the words that STATE_WORDS gives, not the raw states of a pane. A terminal with
 * another word, such as reconnecting, still counts.
 */
const ENDED: readonly string[] = ['failed', 'closed']

registerNav({
  id: 'sessions',
  titleKey: 'common:nav.sessions',
  order: 20,
  icon: SessionsIcon,
  component: lazyNamed(() => import('./SessionsScreen.tsx'), 'SessionsScreen'),
  lists: [readAhead(entitiesQuery('connection_history'))],
  workspace: true,
  useBadge: useRunningCount,
})

/** Like the counts of the other destinations, without what has ended. */
function useRunningCount(): number {
  const terminals = useWorkspaceStatus(
    ({ panes }) => Object.values(panes).filter(({ state }) => !ENDED.includes(STATE_WORDS[state])).length,
  )
  // Stricter than for terminals: a file connection counts only once it is connected.
  const files = useFileConnections((all) => Object.values(all).filter((state) => state === 'connected').length)
  return terminals + files
}
