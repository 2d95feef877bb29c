import { lazyNamed } from '../../frame/lazy.ts'
import { registerNav, registerPane } from '../../frame/registry.ts'
import { LogsIcon } from '../../kit/icons.tsx'

registerNav({
  id: 'logs',
  titleKey: 'common:nav.logs',
  order: 80,
  icon: LogsIcon,
  component: lazyNamed(() => import('./LogsScreen.tsx'), 'LogsScreen'),
})
registerPane(
  'log',
  lazyNamed(() => import('./LogViewer.tsx'), 'LogViewerPane'),
)
