import { registerNav, registerPrompt } from '../../frame/registry.ts'
import { SessionsIcon } from '../../kit/icons.tsx'
import { countSessions } from '../../frame/navigation.ts'
import { Question } from '../../road/Question.tsx'
import { Road } from '../../road/Road.tsx'
import { useTabsStore } from '../../workspace/tabs-store.ts'

registerNav({
  id: 'sessions',
  titleKey: 'common:nav.sessions',
  order: 20,
  icon: SessionsIcon,
  component: Road,
  workspace: true,
  useBadge: () => useTabsStore(({ panes }) => countSessions(panes)),
})

for (const kind of ['hostkey-new', 'hostkey-changed', 'auth', 'passphrase'] as const) registerPrompt(kind, Question)
