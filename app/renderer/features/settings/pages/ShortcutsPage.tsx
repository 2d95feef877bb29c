/*
 * Puts the shared shortcuts panel into a settings page, inside an element whose id follows the
 * `setting-` pattern used for settings elsewhere.
 */
import { useTranslation } from 'react-i18next'
import { ShortcutsPanel } from '../../../commands/ShortcutsPanel.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'

export function ShortcutsPage() {
  const { t } = useTranslation('settings')
  return (
    <PageFrame title={t('categories.shortcuts')}>
      <div id="setting-shortcuts" className="-m-2 p-2 [&_ul]:bg-surface">
        <ShortcutsPanel />
      </div>
    </PageFrame>
  )
}
