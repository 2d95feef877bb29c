/*
 * Shows a command of several lines and lets the person choose what happens to it. The bracketed
 * flag selects the form: either the whole text can be inserted, or it can be copied or reduced to
 * its first line. If the terminal turns out to be unsuitable at the moment of approval, the dialog
 * opens again in the second form.
 */
import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../frame/registry.ts'
import { copyText } from '../../kit/clipboard.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { OutsideText } from '../../kit/display/OutsideText.tsx'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { approveAiInsert } from '../../workspace/ai/insert-command.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { notifyError } from '../../workspace/notices.ts'
import { insertHere } from '../../workspace/snippets/typing.ts'

/**
 * Limits the preview and not what is inserted: of 15 lines, 12 are shown and 3 are reported as
 * more.
 */
const PREVIEW_LINES = 12

/**
 * Asks before several lines from AI go to a terminal. A terminal that would run each line at once gets only the first.
 */
export function AiInsertDialog({ close, ...dialog }: QueuedProps<'aiInsert'>) {
  // With close taken out, the rest is the plain record of this dialog, which insert can pass to
  // openDialog again.
  const { paneId, text, firstLine, lineCount, bracketed } = dialog
  const { t } = useTranslation('terminal')

  function insert(): void {
    close()
    // The terminal's state may have changed since the dialog opened, so the answer of this call
    // counts and not the flag the dialog was opened with.
    if (approveAiInsert(paneId, text) === 'unsafe') openDialog({ ...dialog, bracketed: false })
  }
  function copy(): void {
    close()
    void copyText(text)
  }
  function typeFirstLine(): void {
    close()
    // The dialog is closed by now, so a failure is reported as a notice.
    insertHere(paneId, firstLine).catch(notifyError)
  }

  return (
    <Dialog
      open
      onOpenChange={close}
      title={t('aiInsert.title', { count: lineCount })}
      description={t(bracketed ? 'aiInsert.bracketed' : 'aiInsert.unsafe')}
      footer={
        <>
          <Button onClick={close}>{t('aiInsert.cancel')}</Button>
          {bracketed ? (
            <Button autoFocus variant="primary" onClick={insert}>
              {t('aiInsert.insert')}
            </Button>
          ) : (
            <>
              <Button onClick={copy}>{t('aiInsert.copy')}</Button>
              <Button autoFocus variant="primary" onClick={typeFirstLine}>
                {t('aiInsert.firstLine')}
              </Button>
            </>
          )}
        </>
      }
    >
      <OutsideText isCommand>{text.split('\n', PREVIEW_LINES).join('\n')}</OutsideText>
      {lineCount > PREVIEW_LINES && (
        <p className="-mt-2 text-sm text-muted">{t('aiInsert.moreLines', { count: lineCount - PREVIEW_LINES })}</p>
      )}
    </Dialog>
  )
}
