/*
 * Shows the connection log of a pane's session in a dialog, with a button that copies it as text.
 * The pane is mapped to its current session id, `useSessionLog` keeps reading that session's
 * entries, and `LogLines` draws them.
 */
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { QueuedProps } from '../../../frame/registry.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { sessionIdOf } from '../../../workspace/panes.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'
import { LogLines, formatLog, useSessionLog } from './LogLines.tsx'

export function ConnectionLog({ paneId, close }: QueuedProps<'connLog'>) {
  const { t } = useTranslation(['terminal', 'connect'])
  // Until the first answer, or without a session, `entries` is empty: the dialog says so and
  // copying is disabled. If a later read fails, the error appears above the lines that were
  // already fetched.
  const { data: entries = [], error } = useSessionLog(useTabsStore(({ panes }) => sessionIdOf(panes[paneId])))
  return (
    <Dialog
      open
      size="xl"
      title={t('connLog.title')}
      onOpenChange={close}
      footer={
        <>
          <Button
            disabled={entries.length === 0}
            onClick={() => void copyText(formatLog(entries), t('connect:details.copied'))}
          >
            {t('connLog.copy')}
          </Button>
          <Button variant="primary" autoFocus onClick={close}>
            {t('dialog.close')}
          </Button>
        </>
      }
    >
      {error && <ErrorText>{messageOf(error)}</ErrorText>}
      {entries.length > 0 ? (
        <LogLines entries={entries} label={t('connLog.title')} className="max-h-96" />
      ) : (
        <p className="text-muted">{t('connLog.empty')}</p>
      )}
    </Dialog>
  )
}
