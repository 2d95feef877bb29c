/*
 * Lets the person get a command or an answer from AI beside a terminal. The panel record says
 * which pane, tab, selection and first request it was opened with. Two hooks in the panel
 * component hold the state of the two tabs, and the tab components receive it as props and draw
 * it. A command leaves by way of insert, which closes the panel and hands the text to the pane
 * from the record. Both tabs share one prompt component, and selections are measured by the same
 * limits that decide what is sent.
 */
import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { AI_MAX_PROMPT_CHARS } from '#core-model/ai/ai-redaction'
import type { HelpId } from '#core-model/help/field-help'
import { detectDestructive } from '#core-model/snippets/destructive'
import { copyText } from '../../kit/clipboard.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Disclosure } from '../../kit/controls/Disclosure.tsx'
import { Tabs } from '../../kit/controls/Tabs.tsx'
import { Textarea } from '../../kit/controls/Textarea.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { dialogOpen } from '../../kit/layers/key-target.ts'
import { SidePanel } from '../../kit/layers/SidePanel.tsx'
import { reveal } from '../../kit/reveal.ts'
import { codeClass, sectionTitleClass } from '../../kit/styles.ts'
import { AiErrorNotice } from '../../workspace/ai/AiErrorNotice.tsx'
import { AiRunButton } from '../../workspace/ai/AiRunButton.tsx'
import { insertAiCommand } from '../../workspace/ai/insert-command.ts'
import { type AiPanel as AiPanelRecord, showAiPanel } from '../../workspace/ai/panel.ts'
import { type AiRequestHandle, type AiResult, useAiRequest } from '../../workspace/ai/request.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { LINE_BREAK } from '../../workspace/terminal/paste-guard.ts'

/**
 * The chosen tab lives in the shared record, so switching tabs stores a copy of the record with
 * another tab. The pane also comes from the record, so a command goes to the terminal the panel
 * was opened for, even if another one has become active.
 */
export function AiPanel(panel: AiPanelRecord) {
  const { paneId, tab, selection, request } = panel
  const { t } = useTranslation('terminal')
  // Held here, so that what was typed and answered in one tab outlives a look at the other.
  const writer = useCommandWriter(request)
  // Each hook makes its own request handle, so a pending request or an error in one tab does not
  // appear in the other.
  const asker = useAsker(selection)

  // Closes the panel before inserting, because the insertion may open a dialog of its own. The
  // text is passed as an argument and so does not depend on the panel's state.
  function insert(command: string): void {
    showAiPanel(null)
    insertAiCommand(paneId, command)
  }

  return (
    <SidePanel
      open
      onOpenChange={() => showAiPanel(null)}
      title={t('ai.title')}
      // Several lines open a dialog, which then has the focus.
      onReturnFocus={() => dialogOpen() || focusTerminal(paneId)}
    >
      {/* A click on a tab leads to its question field. The arrow keys stay on the tabs. */}
      <div className="contents" onClick={focusQuestion}>
        <Tabs
          aria-label={t('ai.tabs')}
          value={tab}
          onValueChange={(value) => showAiPanel({ ...panel, tab: value })}
          items={[
            {
              value: 'command',
              label: t('ai.writeCommand'),
              content: (
                <div className="flex flex-col gap-4">
                  <HelpText>{t('ai.writeDesc')}</HelpText>
                  <AiCommandWriter {...writer} onInsert={insert} />
                </div>
              ),
            },
            {
              value: 'ask',
              label: t('ai.askQuestion'),
              content: (
                <div className="flex flex-col gap-4">
                  <HelpText>{t('ai.askDesc')}</HelpText>
                  <AiAsk {...asker} selection={selection} />
                </div>
              ),
            },
          ]}
        />
      </div>
    </SidePanel>
  )
}

/**
 * Listens on the wrapper, so one handler serves both tabs. Clicks elsewhere in the panel bubble up
 * to it too and are ignored, otherwise a click on a button or in the draft would move the focus
 * away.
 */
function focusQuestion({ target, currentTarget }: MouseEvent<HTMLElement>): void {
  if (!(target as Element).closest('[role=tab]')) return
  // The command tab has a second textarea for the draft. The question field comes first in the
  // document, so the first match is the right one.
  currentTarget.querySelector<HTMLElement>('[role=tabpanel][data-state=active] textarea')?.focus()
}

/**
 * The draft field grows with its lines between 2 and this many rows, then scrolls: 1 line gives 2
 * rows, 6 give 6, and 30 give 8.
 */
const MAX_ROWS = 8

/**
 * Holds the state of the command tab and sends its requests. The initial request only seeds the
 * field: useState ignores the argument after the first render, so what the person typed is not
 * overwritten.
 */
function useCommandWriter(initialRequest = '') {
  const request = useAiRequest()
  const [wanted, setWanted] = useState(initialRequest)
  const [draft, setDraft] = useState('')
  /** The main process's warning about the original command. It stays while the person edits the command. */
  const [warning, setWarning] = useState<string>()

  async function write(): Promise<void> {
    const prompt = wanted.trim()
    // A read-only field still receives key presses, so Enter during a request gets here. Without
    // the check for pending, it would start a second request.
    if (prompt === '' || request.pending) return
    // The old command would look like the answer to this request.
    setDraft('')
    // Must go along with the old draft. Since the warning takes precedence over the local check, a
    // leftover one would be shown for the next command.
    setWarning(undefined)
    const result = await request.run({ kind: 'command', prompt })
    // Without a result, the draft stays empty, which keeps the draft field and the insert button
    // hidden.
    if (!result) return
    setDraft(withoutLastBreaks(result.text))
    // Undefined when the main process had no warning, and then the local check of the draft
    // decides.
    setWarning(result.warning)
  }
  // Gives the mount effect the current write function without listing it as a dependency. With it
  // listed, the effect would run after each render and send the request again. An empty initial
  // request ends at the first check in write.
  const writeAtOnce = useEffectEvent(() => void write())
  // oxlint-disable-next-line react/set-state-in-effect -- what it was opened with is a request already
  useEffect(() => writeAtOnce(), [])
  // The tab component's props are derived from this object, so a member added here becomes a prop
  // there as well.
  return { request, wanted, setWanted, draft, setDraft, warning, write }
}

/**
 * Follows the hook's return type, so the panel can spread the hook's result into the component and
 * the two cannot drift apart.
 */
interface AiCommandWriterProps extends ReturnType<typeof useCommandWriter> {
  onInsert: (command: string) => void
}

/** Turns a description into one command. The person can edit it, and it is never run automatically. */
function AiCommandWriter({ onInsert, request, warning, write, ...typed }: AiCommandWriterProps) {
  // The draft and the typed request live in the panel, because this component may be unmounted
  // when the other tab is shown.
  const { wanted, setWanted, draft, setDraft } = typed
  const { t } = useTranslation('terminal')
  const draftId = useId()
  // Recomputed on each render, so the field's height and the multi-line notice follow the person's
  // edits.
  const lineCount = commandLineCount(draft)
  // With no warning from the main process, the draft as it now stands is checked. Editing a
  // harmless command into a destructive one therefore turns the button to its danger form, and
  // undoing the edit turns it back.
  const danger = warning ?? warningOf(draft, t('ai.destructiveGeneric'))
  return (
    <>
      <AiPrompt
        request={request}
        label={t('ai.commandLabel')}
        help="aiPanel.command"
        hint={t('ai.sentCommand')}
        placeholder={t('ai.commandPlaceholder')}
        runLabel={t('ai.commandButton')}
        busyLabel={t('ai.writing')}
        value={wanted}
        onValueChange={setWanted}
        onRun={() => void write()}
      />
      {draft !== '' && (
        <>
          <Field htmlFor={draftId} label={t('ai.draftLabel')} help="aiPanel.draft">
            <Textarea
              id={draftId}
              className="min-h-0 font-mono"
              rows={Math.min(MAX_ROWS, Math.max(2, lineCount))}
              value={draft}
              onChange={({ target }) => setDraft(target.value)}
            />
          </Field>
          {danger && <Notice tone="warning">{t('ai.destructive', { reason: danger })}</Notice>}
          {lineCount > 1 && <Notice>{t('ai.multiLine', { count: lineCount })}</Notice>}
          <div ref={reveal} className="flex flex-col items-start gap-1.5">
            <Button
              variant={danger ? 'danger' : 'primary'}
              disabled={draft.trim() === ''}
              onClick={() => onInsert(withoutLastBreaks(draft))}
            >
              {t('ai.insert')}
            </Button>
            <HelpText>{t('ai.insertHint')}</HelpText>
          </div>
        </>
      )}
    </>
  )
}

/**
 * A break at the end could act as Enter in the terminal. The whole run at the end is removed,
 * while breaks between lines stay: "cd /tmp\nls\n\n" becomes "cd /tmp\nls".
 */
const withoutLastBreaks = (command: string): string => command.replace(/[\r\n]+$/, '')

/**
 * Counts the lines that would be inserted, so "ls\n" is 1 and text made of breaks alone is 0.
 * Without the special case, splitting an empty string would give 1.
 */
function commandLineCount(command: string): number {
  const text = withoutLastBreaks(command)
  return text === '' ? 0 : text.split(LINE_BREAK).length
}

function warningOf(command: string, generic: string): string | undefined {
  const { level, reason } = detectDestructive(command)
  // Uses || and not ??, so that an empty reason also gets the generic text. No level means no
  // warning.
  return level ? reason || generic : undefined
}

/**
 * Holds the state of the question tab. The selection is an argument and not state, so a question
 * uses the selection of the current panel record.
 */
function useAsker(selection: string) {
  const request = useAiRequest()
  const [question, setQuestion] = useState('')
  const [answer, setAnswer] = useState<AiResult>()

  async function ask(): Promise<void> {
    const prompt = question.trim()
    // Enter can arrive while a request is pending, as in the command tab, and must not start
    // another one.
    if (prompt === '' || request.pending) return
    // Removed before the request and not after it, so a failed or cancelled question does not
    // leave the answer to an earlier one below it.
    setAnswer(undefined)
    // An empty selection evaluates to an empty string, which spreads to nothing, so the request
    // then has no selectedText key. A longer one is cut to the scanning limit and not to the
    // smaller sending limit.
    const selectedText = selection && { selectedText: selection.slice(0, MAX_SCANNED) }
    const result = await request.run({ kind: 'ask', prompt, ...selectedText })
    if (result) setAnswer(result)
  }
  return { request, question, setQuestion, answer, ask }
}

/**
 * The hook does not return the selection it was given, so it is added here for the notice about
 * what is sent.
 */
interface AiAskProps extends ReturnType<typeof useAsker> {
  selection: string
}

/** Answers a question about the text that was selected in the terminal. */
function AiAsk({ selection, request, question, setQuestion, answer, ask }: AiAskProps) {
  const { t } = useTranslation('terminal')
  return (
    <>
      <SentSelection selection={selection} />
      <AiPrompt
        request={request}
        label={t('ai.askLabel')}
        help="aiPanel.ask"
        placeholder={t('ai.askPlaceholder')}
        runLabel={t('ai.askButton')}
        busyLabel={t('ai.asking')}
        value={question}
        onValueChange={setQuestion}
        onRun={() => void ask()}
      />
      {answer && <Answer {...answer} />}
    </>
  )
}

/**
 * Tells what accompanies the question before anything is asked. For a selection of 10,000 ASCII
 * characters, the notice gives 8192 as the maximum and 10,000 as the count.
 */
function SentSelection({ selection }: { selection: string }) {
  const { t } = useTranslation('terminal')
  if (selection === '') return <Notice>{t('ai.sentNothing')}</Notice>
  // Taken from the raw selection, before the main process removes secrets from it.
  const sent = sentPart(selection)
  // Both lengths are in UTF-16 units. Comparing with a byte count would report text with accents
  // as cut even when it fits.
  const count = selection.length
  return (
    <Notice>
      <p>
        {sent.length < count
          ? t('ai.sentSelectionClamped', { max: sent.length, count })
          : t('ai.sentSelection', { count })}
      </p>
      <Disclosure title={t('ai.showSent')}>
        <pre tabIndex={0} className={`${codeClass} max-h-48 overflow-y-auto`}>
          {sent}
        </pre>
      </Disclosure>
    </Notice>
  )
}

/**
 * Asking again removes this component and a new result mounts it afresh, so the ref scrolls to
 * each new answer. The text is rendered as plain text with its line breaks kept, so markup in it
 * has no effect.
 */
function Answer({ text, truncated }: AiResult) {
  const { t } = useTranslation('terminal')
  const titleId = useId()
  return (
    <section ref={reveal} aria-labelledby={titleId} className="flex flex-col items-start gap-2">
      <h3 id={titleId} className={sectionTitleClass}>
        {t('ai.answerLabel')}
      </h3>
      <p className="wrap-anywhere whitespace-pre-wrap select-text">{text}</p>
      {truncated && <Notice tone="warning">{t('ai.answerCutOff')}</Notice>}
      <Button size="sm" onClick={() => void copyText(text, t('ai.copied'))}>
        {t('ai.copyAnswer')}
      </Button>
    </section>
  )
}

/**
 * The value is controlled by the caller, which also decides in onRun whether a request is really
 * started.
 */
interface AiPromptProps {
  request: AiRequestHandle
  label: string
  help: HelpId
  hint?: ReactNode
  placeholder: string
  runLabel: string
  busyLabel: string
  value: string
  onValueChange: (text: string) => void
  onRun: () => void
}

/** The field for a request, with its progress and errors. Enter sends it. */
function AiPrompt(props: AiPromptProps) {
  const { request, label, help, hint, placeholder, runLabel, busyLabel, value, onValueChange, onRun } = props
  const id = useId()
  return (
    <>
      <Field htmlFor={id} label={label} help={help} hint={hint}>
        <Textarea
          id={id}
          autoFocus
          rows={3}
          className="min-h-0"
          spellCheck
          maxLength={AI_MAX_PROMPT_CHARS}
          placeholder={placeholder}
          readOnly={request.pending}
          value={value}
          onChange={({ target }) => onValueChange(target.value)}
          onKeyDown={(event) => {
            // Shift+Enter keeps its usual meaning and adds a line. During composition, Enter
            // confirms the input method's suggestion, and sending then would cut off unfinished
            // text.
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
            // Otherwise the textarea would also add a line break to the request.
            event.preventDefault()
            onRun()
          }}
        />
      </Field>
      <AiRunButton
        request={request}
        label={runLabel}
        busyLabel={busyLabel}
        disabled={value.trim() === ''}
        onRun={onRun}
      />
      <AiErrorNotice error={request.error} onRetry={onRun} />
    </>
  )
}

/** The most that is sent of a selection, both in characters and in bytes. */
const MAX_SENT = 8192

/**
 * The main process gets more than is sent, because it removes secrets before truncating: a truncated secret would not
 * be recognized. The difference is longer than any key.
 */
const MAX_SCANNED = 65_536

/** The part of a selection that is sent. */
function sentPart(selection: string): string {
  // A UTF-16 unit takes at least one byte, so the slice drops nothing that could have fitted.
  // encodeInto stops before a character that does not fit whole: of 8192 euro signs at 3 bytes
  // each, it reads 2730. A surrogate pair split by the slice is left out too, because its first
  // half would need 3 bytes and at most 1 is left.
  const { read } = new TextEncoder().encodeInto(selection.slice(0, MAX_SENT), new Uint8Array(MAX_SENT))
  // The read count is in UTF-16 units and not in bytes, so it can be used as an index into the
  // string.
  return selection.slice(0, read)
}
