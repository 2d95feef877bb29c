import { lazyNamed } from '../../frame/lazy.ts'
import { registerNav } from '../../frame/registry.ts'
import { ForwardingIcon } from '../../kit/icons.tsx'
import { useRunningForwards } from '../../workspace/forwards.ts'

registerNav({
  id: 'forwarding',
  titleKey: 'common:nav.forwarding',
  order: 60,
  icon: ForwardingIcon,
  component: lazyNamed(() => import('./ForwardingScreen.tsx'), 'ForwardingScreen'),
  useBadge: useRunningForwards,
})
