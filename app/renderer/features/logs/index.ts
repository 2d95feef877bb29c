/*
 * Adds the logs screen to the navigation and the log viewer as a kind of pane, simply by being
 * imported; the code of both is loaded only when needed.
 */
import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav, registerPane } from '../../frame/registry.ts'
import { LogsIcon } from '../../kit/icons.tsx'
import { LOGS_QUERY } from './query.ts'

registerNav({
  id: 'logs',
  titleKey: 'common:nav.logs',
  order: 80,
  icon: LogsIcon,
  component: lazyNamed(() => import('./LogsScreen.tsx'), 'LogsScreen'),
  lists: [readAhead(LOGS_QUERY)],
})
registerPane(
  'log',
  lazyNamed(() => import('./LogViewer.tsx'), 'LogViewerPane'),
)
