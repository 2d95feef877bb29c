/*
 * Registers the settings screen, its import dialog and the theme guard as a side effect of being
 * imported. Screen and dialog load lazily, while the guard is imported directly and loads along
 * with this module.
 */
import { lazyNamed } from '../../frame/lazy.ts'
import { registerDialog, registerNav, registerOverlay } from '../../frame/registry.ts'
import { SettingsIcon } from '../../kit/icons.tsx'
import { ThemeEditGuard } from './pages/themes/edit.ts'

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
registerOverlay({ id: 'theme-edit', order: 5, component: ThemeEditGuard })
