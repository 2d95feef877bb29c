import { lazyNamed } from '../../frame/lazy.ts'
import { registerDialog, registerNav } from '../../frame/registry.ts'
import { SettingsIcon } from '../../kit/icons.tsx'

registerNav({
  id: 'settings',
  titleKey: 'common:nav.settings',
  order: 10,
  placement: 'bottom',
  icon: SettingsIcon,
  component: lazyNamed(() => import('./screen/SettingsScreen.tsx'), 'SettingsScreen'),
})
registerDialog(
  'confirmImport',
  lazyNamed(() => import('./ConfirmImport.tsx'), 'ConfirmImport'),
)
