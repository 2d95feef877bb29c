/*
 * Shows the workspace's pending dialogs and holds the questions asked about terminal input and
 * output. TerminalDialogs takes pending entries from the store, and PendingDialog looks up the
 * component registered for the kind and gives it the entry's fields plus a close function. Most of
 * the questions here go through Question, which closes before it acts. The clipboard and broadcast
 * dialogs have more than two outcomes, so they build their own footers. Text from outside is shown
 * in OutsideText, often cut by shorten first.
 */
import { type ComponentProps, createElement, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Loading } from '../../../frame/lazy.ts'
import { type QueuedProps, getDialog, useRegistered } from '../../../frame/registry.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { OutsideLink, OutsideText } from '../../../kit/display/OutsideText.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import { takesKeys } from '../../../kit/layers/focus.ts'
import { UnaskedDialog } from '../../../kit/layers/UnaskedDialog.tsx'
import { type WorkspaceDialog, closeDialog, useWorkspaceDialogs } from '../../../workspace/dialogs.ts'
import { notifyError, notifyPaneLimit } from '../../../workspace/notices.ts'
import { pasteApproved, targetsOf, writeTo } from '../../../workspace/runtime/input.ts'
import { allowOsc52, pauseOsc52 } from '../../../workspace/runtime/output.ts'
import { sessionOfPane } from '../../../workspace/runtime/runtimes.ts'
import { targetAt } from '../../../workspace/snippets/targets.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'
import { LINE_BREAK } from '../../../workspace/terminal/paste-guard.ts'

/**
 * A paste preview shows at most this many lines that are not blank. The length limit below applies
 * to each of them separately.
 */
const PREVIEW_LINES = 12
const PREVIEW_LENGTH = 2000
/**
 * The control character of Ctrl+U, which a terminal in its usual line mode takes as an order to
 * drop the line typed so far.
 */
const ERASE_LINE = '\x15'

/** Shows the oldest pending questions of the workspace, over any screen. A program's may wait while others are asked. */
export function TerminalDialogs() {
  // The two searches split the list by kind, so one osc52 question and one other question can be
  // shown together. Each search takes the first match, and removing that entry brings up the next.
  return (
    <>
      <PendingDialog dialog={useWorkspaceDialogs(({ dialogs }) => dialogs.find(({ kind }) => kind !== 'osc52'))} />
      <PendingDialog dialog={useWorkspaceDialogs(({ dialogs }) => dialogs.find(({ kind }) => kind === 'osc52'))} />
    </>
  )
}

function PendingDialog({ dialog }: { dialog: WorkspaceDialog | undefined }) {
  // This hook and the next must run before the early return, since React needs the same hooks on
  // every render.
  const component = useRegistered(() => dialog && getDialog(dialog.kind))
  // Counts answers for the key below. The pane id in that key also forces a fresh start when a
  // question gives way, unanswered, to one about another pane.
  const [answered, setAnswered] = useState(0)
  if (!dialog || !component) return null
  const close = () => {
    closeDialog(dialog)
    setAnswered(answered + 1)
  }
  return (
    // A new key for each, so that it starts on its safe button: a key press that confirmed one must not confirm the
    // next.
    <Loading key={`${answered} ${'paneId' in dialog ? dialog.paneId : ''}`}>
      {createElement(component, { ...dialog, close })}
    </Loading>
  )
}

type QuestionProps = Omit<ComponentProps<typeof ConfirmDialog>, 'open' | 'onCancel'> & { close: () => void }

/** A question that is asked once: either answer closes it. */
export function Question({ close, onConfirm, ...props }: QuestionProps) {
  // The entry leaves the queue before the action starts, so an action that throws does not leave
  // its question on the screen.
  function confirm(): void {
    close()
    onConfirm()
  }
  return <ConfirmDialog open {...props} onCancel={close} onConfirm={confirm} />
}

/**
 * The answer is stored per host before proceed runs. A failed save is reported and then counts as
 * settled, so it does not hold up the connection.
 */
export function TelnetWarningDialog({ hostId, label, proceed, close }: QueuedProps<'telnetWarning'>) {
  const { t } = useTranslation('terminal')
  // If this cannot be saved, the warning just shows again next time.
  const confirm = () => invoke('telnet.setWarned', { hostId }).catch(notifyError).then(proceed).catch(notifyPaneLimit)
  return (
    <Question
      title={t('telnetWarning.title', { label })}
      description={t('telnetWarning.description')}
      confirmLabel={t('telnetWarning.confirm')}
      onConfirm={() => void confirm()}
      close={close}
    />
  )
}

/**
 * The script is shown in full, without shorten, because the person approves all of it. The
 * description names who changed it if approval.changedBy is set, and otherwise only the vault.
 */
export function SharedSnippetDialog({ name, script, approval, proceed, close }: QueuedProps<'sharedSnippet'>) {
  const { t } = useTranslation('terminal')
  const { vaultName: vault, changedBy: who } = approval
  return (
    <Question
      title={t('sharedSnippet.title', { name })}
      description={t(who ? 'sharedSnippet.changedBy' : 'sharedSnippet.description', { vault, who })}
      confirmLabel={t('sharedSnippet.confirm')}
      onConfirm={proceed}
      close={close}
    >
      <OutsideText isCommand>{script}</OutsideText>
    </Question>
  )
}

/**
 * Serves two cases: with insert, a yes runs that function; without it, the full text goes to
 * pasteApproved. The preview never changes what is pasted. With 15 lines that are not blank, 12
 * are shown and the note below counts 3 more.
 */
export function PasteDialog({ paneId, text, lineCount, byteLength, insert, close }: QueuedProps<'paste'>) {
  const { t } = useTranslation('terminal')
  // Empty ones could take the place of those that do something.
  const lines = text.split(LINE_BREAK).filter((line) => line.trim() !== '')
  // Looked up only for a paste into panes, to name the target when it covers more than one. With
  // insert, the text does not go through pasteApproved, so no target is shown.
  const target = insert ? null : targetAt(paneId)
  return (
    <Question
      title={t('paste.title', { count: lineCount })}
      description={t(insert ? 'paste.ownDescription' : 'paste.description', { bytes: byteLength, count: lineCount })}
      confirmLabel={t('paste.confirm')}
      onConfirm={insert ?? (() => pasteApproved(paneId, text))}
      close={close}
    >
      <OutsideText isCommand>{lines.slice(0, PREVIEW_LINES).map(shorten).join('\n')}</OutsideText>
      {lines.length > PREVIEW_LINES && (
        <p className="-mt-2 text-sm text-muted">{t('aiInsert.moreLines', { count: lines.length - PREVIEW_LINES })}</p>
      )}
      {target && target.paneIds.length > 1 && <p>{target.label}</p>}
    </Question>
  )
}

/**
 * The preview is shortened, but proceed takes no text from here, so the cut does not affect what
 * is typed.
 */
export function TypeAnywayDialog({ paneId, text, problem, proceed, close }: QueuedProps<'typeAnyway'>) {
  const { t } = useTranslation(['terminal', 'snippets'])
  const name = useTabsStore(({ panes }) => panes[paneId]?.title)
  return (
    <Question
      title={t('typing.anyway', { name })}
      description={t(`typing.problem.${problem}`)}
      confirmLabel={t('snippets:terminalRun.typeNow')}
      onConfirm={proceed}
      close={close}
    >
      <OutsideText isCommand>{shorten(text)}</OutsideText>
    </Question>
  )
}

/**
 * The question is already closed when the link is opened, so a failure is shown as a notice.
 */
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
      <OutsideLink url={url} />
    </Question>
  )
}

export function Osc52Dialog({ paneId, text, close }: QueuedProps<'osc52'>) {
  const { t } = useTranslation('terminal')
  const title = useTabsStore(({ panes }) => panes[paneId]?.title ?? paneId)
  // Shared by every way out: denying, dismissing and both ways of allowing pause further requests
  // of this pane.
  function end(): void {
    pauseOsc52(paneId)
    close()
  }
  function allow(): void {
    end()
    void copyText(text)
  }
  // allowOsc52 must come after allow, because allow goes through end, which pauses the same pane.
  function allowAlways(): void {
    allow()
    allowOsc52(paneId)
  }
  return (
    <UnaskedDialog
      onDismiss={end}
      title={t('osc52.title')}
      description={t('osc52.description', { count: text.length })}
      footer={
        <>
          <Button {...takesKeys} onClick={end}>
            {t('osc52.deny')}
          </Button>
          <Button onClick={allowAlways}>{t('osc52.always')}</Button>
          <Button variant="primary" onClick={allow}>
            {t('osc52.allow')}
          </Button>
        </>
      }
    >
      {/* It may not be the session on the screen. */}
      <OutsideText isCommand from={title}>
        {shorten(text)}
      </OutsideText>
    </UnaskedDialog>
  )
}

/**
 * Input is held back because the panes in asking wait at a prompt, while those in others do not.
 * Sending answers the prompts, cancelling clears them, and the third button clears them and sends
 * to the others alone. That button appears only if the pane typed in is one of the others.
 */
export function BroadcastDialog({ paneId, asking, others, data, withheld, close }: QueuedProps<'broadcast'>) {
  const { t } = useTranslation(['terminal', 'common'])
  const panes = useTabsStore((workspace) => workspace.panes)
  function answer(): void {
    close()
    writeTo(targetsOf(asking), data)
    // They have the beginning of a line that was no answer.
    if (withheld === undefined) writeTo(targetsOf(others), ERASE_LINE)
  }
  function cancel(): void {
    close()
    // The prompt shows nothing of the line that it has got so far, and the password would be typed behind that.
    writeTo(targetsOf(asking), ERASE_LINE)
  }
  // If withheld is set, the others have not got the start of the line, so they receive withheld in
  // place of data. If it is undefined, they already have the start, and data is enough. The cancel
  // before it closes the dialog and clears the prompts.
  function sendToOthers(): void {
    cancel()
    writeTo({ ...targetsOf(others), sourceId: sessionOfPane(paneId) ?? undefined }, withheld ?? data)
  }
  return (
    <DialogFrame
      startsOnContainer
      title={t('broadcast.confirmTitle')}
      description={t('broadcast.confirmBody', { count: asking.length })}
      onDismiss={cancel}
      footer={
        <>
          <Button {...takesKeys} onClick={cancel}>
            {t('common:actions.cancel')}
          </Button>
          {/* Whoever types at a question answers it. */}
          {others.includes(paneId) && <Button onClick={sendToOthers}>{t('broadcast.sendToOthers')}</Button>}
          <Button variant="danger" onClick={answer}>
            {t('broadcast.confirmSend', { count: asking.length })}
          </Button>
        </>
      }
    >
      <Titles titles={asking.map((id) => panes[id]?.title ?? id)} />
    </DialogFrame>
  )
}

/** The text may be a single line of megabytes. Blanks could take the place of what it does. */
function shorten(text: string): string {
  // Text within the limit is returned as it is, blanks included.
  if (text.length <= PREVIEW_LENGTH) return text
  // Cuts each run of whitespace down to its first 8 characters. A text of 5000 characters with one
  // run of 4000 blanks becomes 1008 long and is then shown without an ellipsis.
  const words = text.replace(/(?<=\s{8})\s+/g, '')
  return words.length > PREVIEW_LENGTH ? `${words.slice(0, PREVIEW_LENGTH)}…` : words
}

/**
 * The index serves as key because two panes may have the same title.
 */
function Titles({ titles }: { titles: string[] }) {
  return (
    <ul className="list-disc pl-5 wrap-anywhere">
      {titles.map((title, at) => (
        <li key={at}>{title}</li>
      ))}
    </ul>
  )
}
