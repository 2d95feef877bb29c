import { lazyNamed } from '../../frame/lazy.ts'
import { readAhead } from '../../frame/lists-ahead.ts'
import { registerNav, registerOverlay } from '../../frame/registry.ts'
import { KeychainIcon } from '../../kit/icons.tsx'
import { entitiesQuery } from '../../state/queries.ts'
import { TouchNotice } from './TouchNotice.tsx'

registerNav({
  id: 'keychain',
  titleKey: 'common:nav.keychain',
  order: 40,
  icon: KeychainIcon,
  component: lazyNamed(() => import('./KeychainScreen.tsx'), 'KeychainScreen'),
  lists: [
    readAhead(entitiesQuery('key')),
    readAhead(entitiesQuery('identity')),
    readAhead(entitiesQuery('certificate')),
  ],
})
registerOverlay({ id: 'touch-notice', order: 0, component: TouchNotice })
