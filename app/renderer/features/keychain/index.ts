import { lazyNamed } from '../../frame/lazy.ts'
import { registerNav, registerOverlay } from '../../frame/registry.ts'
import { KeychainIcon } from '../../kit/icons.tsx'
import { TouchNotice } from './TouchNotice.tsx'

registerNav({
  id: 'keychain',
  titleKey: 'common:nav.keychain',
  order: 40,
  icon: KeychainIcon,
  component: lazyNamed(() => import('./KeychainScreen.tsx'), 'KeychainScreen'),
})
registerOverlay({ id: 'touch-notice', order: 0, component: TouchNotice })
