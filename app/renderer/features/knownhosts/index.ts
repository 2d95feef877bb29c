import { lazyNamed } from '../../frame/lazy.ts'
import { registerNav } from '../../frame/registry.ts'
import { KnownHostsIcon } from '../../kit/icons.tsx'

registerNav({
  id: 'knownhosts',
  titleKey: 'common:nav.knownhosts',
  order: 70,
  icon: KnownHostsIcon,
  component: lazyNamed(() => import('./KnownHostsScreen.tsx'), 'KnownHostsScreen'),
})
