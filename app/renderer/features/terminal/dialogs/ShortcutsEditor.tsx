/*
 * Shows the shortcuts panel in a large dialog with a single button that closes it. The dialog
 * holds no state and saves nothing itself; the content and its changes are left to ShortcutsPanel.
 */
import { useTranslation } from 'react-i18next'
import { ShortcutsPanel } from '../../../commands/ShortcutsPanel.tsx'
import type { QueuedProps } from '../../../frame/registry.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'

export function ShortcutsEditor({ close }: QueuedProps<'shortcuts'>) {
  const { t } = useTranslation('terminal')
  return (
    <Dialog
      open
      onOpenChange={close}
      size="lg"
      // Full height, so that filtering does not move the search field.
      className="h-[46rem]"
      title={t('shortcuts.title')}
      description={t('shortcuts.description')}
      footer={
        <Button variant="primary" onClick={close}>
          {t('dialog.done')}
        </Button>
      }
    >
      <ShortcutsPanel />
    </Dialog>
  )
}
