import { lazyNamed } from '../../frame/lazy.ts'
import { registerNav } from '../../frame/registry.ts'
import { RecordIcon } from '../../kit/icons.tsx'

registerNav({
  id: 'recordings',
  titleKey: 'common:nav.recordings',
  order: 85,
  icon: RecordIcon,
  component: lazyNamed(() => import('./RecordingsScreen.tsx'), 'RecordingsScreen'),
})
