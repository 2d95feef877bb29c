import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav } from '../../frame/registry.ts'
import { RecordIcon } from '../../kit/icons.tsx'
import { RECORDINGS_QUERY } from './query.ts'

registerNav({
  id: 'recordings',
  titleKey: 'common:nav.recordings',
  order: 85,
  icon: RecordIcon,
  component: lazyNamed(() => import('./RecordingsScreen.tsx'), 'RecordingsScreen'),
  lists: [readAhead(RECORDINGS_QUERY)],
})
