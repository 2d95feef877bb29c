import { registerNav } from '../../frame/registry.ts'
import { SessionsIcon } from '../../kit/icons.tsx'
import { countSessions } from '../../frame/navigation.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { StartScreen } from './StartScreen.tsx'

registerNav({
  id: 'sessions',
  titleKey: 'common:nav.sessions',
  order: 20,
  icon: SessionsIcon,
  component: StartScreen,
  workspace: true,
  useBadge: () => useTabsStore(({ panes }) => countSessions(panes)),
})
