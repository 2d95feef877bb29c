/*
 * Adds the known hosts screen to the navigation on import, loading its code only on demand and
 * declaring its list of entries for reading ahead.
 */
import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav } from '../../frame/registry.ts'
import { KnownHostsIcon } from '../../kit/icons.tsx'
import { entitiesQuery } from '../../state/queries.ts'

registerNav({
  id: 'knownhosts',
  titleKey: 'common:nav.knownhosts',
  order: 70,
  icon: KnownHostsIcon,
  component: lazyNamed(() => import('./KnownHostsScreen.tsx'), 'KnownHostsScreen'),
  lists: [readAhead(entitiesQuery('known_host'))],
})
