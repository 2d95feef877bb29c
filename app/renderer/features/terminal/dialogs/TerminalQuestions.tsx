/*
 * Asks the person to confirm a paste, a link, a clipboard write or a broadcast before it happens.
 * The dialog queue supplies the props, including the close that takes the question off the queue.
 * Three of the dialogs pass their action to Question as onConfirm, while the clipboard one builds
 * its own footer because it has three answers. Previews are shortened for display only, and the
 * action gets the full value.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { copyText } from '../../../kit/clipboard.ts'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { codeClass } from '../../../kit/styles.ts'
import { notifyError } from '../../../workspace/notices.ts'
import { pasteApproved, writeTo } from '../../../workspace/runtime/input.ts'
import { allowOsc52, pauseOsc52 } from '../../../workspace/runtime/output.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'
import { LINE_BREAK } from '../../../workspace/terminal/paste-guard.ts'
import { Question, Titles } from './Question.tsx'

/**
 * A paste of 15 lines shows the first 12 and then a note that 3 more follow.
 */
const PREVIEW_LINES = 12
/**
 * Applied to each line of a paste, but to the whole of a link or clipboard text.
 */
const PREVIEW_LENGTH = 2000

export function PasteDialog({ paneId, text, lineCount, byteLength, close }: QueuedProps<'paste'>) {
  const { t } = useTranslation('terminal')
  // The limit makes split drop the later lines, so a huge paste renders at most 12 shortened ones.
  const lines = text.split(LINE_BREAK, PREVIEW_LINES).map(shorten)
  return (
    <Question
      title={t('paste.title', { count: lineCount })}
      description={t('paste.description', { bytes: byteLength, count: lineCount })}
      confirmLabel={t('paste.confirm')}
      onConfirm={() => pasteApproved(paneId, text)}
      close={close}
    >
      <Preview text={lines.join('\n')} />
      {lineCount > PREVIEW_LINES && (
        <p className="-mt-2 text-sm text-muted">{t('aiInsert.moreLines', { count: lineCount - PREVIEW_LINES })}</p>
      )}
    </Question>
  )
}

export function LinkDialog({ url, close }: QueuedProps<'link'>) {
  const { t } = useTranslation('terminal')
  const failed = (error: unknown) => notifyError(error, t('link.failed'))
  return (
    <Question
      title={t('link.title')}
      description={t('link.description')}
      confirmLabel={t('link.open')}
      onConfirm={() => void invoke('shell.openExternal', { url }).catch(failed)}
      close={close}
    >
      <Preview text={shorten(url)} />
    </Question>
  )
}

export function Osc52Dialog({ paneId, text, close }: QueuedProps<'osc52'>) {
  const { t } = useTranslation('terminal')
  // Every answer passes through here, and so does dismissing the dialog, which therefore counts as
  // a denial.
  function end(): void {
    pauseOsc52(paneId)
    close()
  }
  function allow(): void {
    end()
    void copyText(text)
  }
  // The lasting permission is set last, after the pause that end() applies to the same pane.
  function allowAlways(): void {
    allow()
    allowOsc52(paneId)
  }
  return (
    <Dialog
      open
      onOpenChange={end}
      title={t('osc52.title')}
      description={t('osc52.description', { count: text.length })}
      footer={
        <>
          <Button autoFocus onClick={end}>
            {t('osc52.deny')}
          </Button>
          <Button onClick={allowAlways}>{t('osc52.always')}</Button>
          <Button variant="primary" onClick={allow}>
            {t('osc52.allow')}
          </Button>
        </>
      }
    >
      <Preview text={shorten(text)} />
    </Dialog>
  )
}

/**
 * The body counts and lists only the panes in awaiting, while the button counts all sessions that
 * will receive the data.
 */
export function BroadcastDialog({ paneIds, sessionIds, data, awaiting, close }: QueuedProps<'broadcast'>) {
  const { t } = useTranslation('terminal')
  // A pane may be gone while the question waits, and then its id stands in for the title.
  const panes = useTabsStore((workspace) => workspace.panes)
  return (
    <Question
      destructive
      title={t('broadcast.confirmTitle')}
      description={t('broadcast.confirmBody', { count: awaiting.length })}
      confirmLabel={t('broadcast.confirmSend', { count: sessionIds.length })}
      onConfirm={() => writeTo({ paneIds, sessionIds }, data, { confirmed: true })}
      close={close}
    >
      <Titles titles={awaiting.map((paneId) => panes[paneId]?.title ?? paneId)} />
    </Question>
  )
}

/** The text may be a single line of megabytes. */
const shorten = (text: string): string => (text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH)}…` : text)

/** Focusable, so that it can be scrolled with the keyboard. */
function Preview({ text }: { text: string }) {
  return (
    <pre tabIndex={0} className={`${codeClass} max-h-56 overflow-y-auto`}>
      {text}
    </pre>
  )
}
