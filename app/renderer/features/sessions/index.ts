import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav } from '../../frame/registry.ts'
import { SessionsIcon } from '../../kit/icons.tsx'
import { countSessions } from '../../frame/navigation.ts'
import { entitiesQuery } from '../../state/queries.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'

registerNav({
  id: 'sessions',
  titleKey: 'common:nav.sessions',
  order: 20,
  icon: SessionsIcon,
  component: lazyNamed(() => import('./SessionsScreen.tsx'), 'SessionsScreen'),
  lists: [readAhead(entitiesQuery('connection_history'))],
  workspace: true,
  useBadge: () => useTabsStore(({ panes }) => countSessions(panes)),
})
