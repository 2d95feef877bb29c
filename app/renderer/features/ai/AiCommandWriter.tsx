/*
 * Asks AI for a shell command and puts the reply in an editable draft. A request given at opening
 * is sent on mount, and later ones come from the prompt field. The draft decides what is shown
 * below: its line count sets the field's height and the multi-line notice, and its danger level
 * sets the warning and the button's colour. The command leaves through onInsert after a click, and
 * both fields are then emptied.
 */
import { useEffect, useEffectEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { detectDestructive } from '#core-model/snippets/destructive'
import { Button } from '../../kit/controls/Button.tsx'
import { Textarea } from '../../kit/controls/Textarea.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { useAiRequest } from '../../workspace/ai/request.ts'
import { LINE_BREAK } from '../../workspace/terminal/paste-guard.ts'
import { AiPrompt } from './AiPrompt.tsx'

/**
 * Bounds the draft field together with a minimum of 2: one line gives 2 rows, 5 lines give 5, and
 * 20 lines give 8 with scrolling.
 */
const MAX_ROWS = 8

/** Turns a description into one command. The person can edit it, and it is never run automatically. */
export function AiCommandWriter(props: { initialRequest?: string; onInsert: (command: string) => void }) {
  const { initialRequest = '', onInsert } = props
  const { t } = useTranslation('terminal')
  const request = useAiRequest()
  const [wanted, setWanted] = useState(initialRequest)
  const [draft, setDraft] = useState('')
  /** The main process's warning about the original command. It stays while the person edits the command. */
  const [warning, setWarning] = useState<string>()
  const draftId = useId()

  async function write(): Promise<void> {
    const prompt = wanted.trim()
    // An empty prompt becomes null, so it ends at the same check as a request without a result,
    // and the current draft and warning are kept.
    const result = prompt === '' ? null : await request.run({ kind: 'command', prompt })
    if (!result) return
    setDraft(withoutLastBreaks(result.text))
    setWarning(result.warning)
  }
  // An effect event sees the current state without being a dependency, so the effect below can
  // have an empty list and run on mount instead of after each keystroke.
  const writeAtOnce = useEffectEvent(() => void write())
  // oxlint-disable-next-line react/set-state-in-effect -- what it was opened with is a request already
  useEffect(() => writeAtOnce(), [])

  function insert(): void {
    // Cut again here, because the person may have added line breaks at the end while editing.
    onInsert(withoutLastBreaks(draft))
    setDraft('')
    setWanted('')
  }

  const lineCount = commandLineCount(draft)
  // The main process's warning wins. The local check covers the draft as edited, so a command that
  // becomes destructive by editing gets a warning too.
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
          <div ref={showWhole} className="flex flex-col items-start gap-1.5">
            <Button variant={danger ? 'danger' : 'primary'} disabled={draft.trim() === ''} onClick={insert}>
              {t('ai.insert')}
            </Button>
            <HelpText>{t('ai.insertHint')}</HelpText>
          </div>
        </>
      )}
    </>
  )
}

/** In a small window, the result would appear out of sight. */
const showWhole = (element: HTMLElement | null): void => element?.scrollIntoView({ block: 'nearest' })

/**
 * Removes the whole run of breaks at the end, but keeps those between lines: "a\nb\r\n\n" becomes
 * "a\nb".
 */
const withoutLastBreaks = (command: string): string => command.replace(/[\r\n]+$/, '')

/**
 * Breaks at the end do not count, so "ls\n" is one line. The empty case is handled apart, because
 * splitting an empty string would give one element.
 */
function commandLineCount(command: string): number {
  const text = withoutLastBreaks(command)
  return text === '' ? 0 : text.split(LINE_BREAK).length
}

function warningOf(command: string, generic: string): string | undefined {
  const { level, reason } = detectDestructive(command)
  // An empty reason also falls back to the generic text, so a detected level never yields an empty
  // warning, which would hide the notice.
  return level ? reason || generic : undefined
}
