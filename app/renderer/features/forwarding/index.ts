/*
 * Importing this registers the forwarding screen in the navigation. The screen's code is loaded
 * through a dynamic import, while the query for its rules is handed over separately to be read
 * ahead.
 */
import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav } from '../../frame/registry.ts'
import { ForwardingIcon } from '../../kit/icons.tsx'
import { entitiesQuery } from '../../state/queries.ts'
import { useRunningForwards } from '../../workspace/forwards.ts'

registerNav({
  id: 'forwarding',
  titleKey: 'common:nav.forwarding',
  order: 60,
  icon: ForwardingIcon,
  component: lazyNamed(() => import('./ForwardingScreen.tsx'), 'ForwardingScreen'),
  lists: [readAhead(entitiesQuery('port_forward_rule'))],
  useBadge: useRunningForwards,
})
