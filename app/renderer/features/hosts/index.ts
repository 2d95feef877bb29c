import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav } from '../../frame/registry.ts'
import { HostsIcon } from '../../kit/icons.tsx'
import { entitiesQuery } from '../../state/queries.ts'
import { HostsScreen } from './screen/HostsScreen.tsx'

// Not lazy, because it is the first screen of a window.
registerNav({
  id: 'hosts',
  titleKey: 'common:nav.hosts',
  order: 10,
  icon: HostsIcon,
  component: HostsScreen,
  lists: [readAhead(entitiesQuery('host'))],
})
