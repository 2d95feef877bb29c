import { lazyNamed } from '../../frame/lazy.ts'
import { registerNav } from '../../frame/registry.ts'
import { SessionsIcon } from '../../kit/icons.tsx'
import { countSessions } from '../../frame/navigation.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'

registerNav({
  id: 'sessions',
  titleKey: 'common:nav.sessions',
  order: 20,
  icon: SessionsIcon,
  component: lazyNamed(() => import('./SessionsScreen.tsx'), 'SessionsScreen'),
  workspace: true,
  useBadge: () => useTabsStore(({ panes }) => countSessions(panes)),
})
