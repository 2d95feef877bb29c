/*
 * Shows the question form for a terminal selection and the answer it gets. The notice at the top
 * tells how much of the selection goes along. The prompt component reports typing and the run
 * action, ask sends the question, and the result is kept in state until a later one replaces it.
 * Progress and errors stay in the request handle, which the prompt component displays.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { copyText } from '../../kit/clipboard.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Disclosure } from '../../kit/controls/Disclosure.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { codeClass, sectionTitleClass } from '../../kit/styles.ts'
import { type AiResult, useAiRequest } from '../../workspace/ai/request.ts'
import { AiPrompt } from './AiPrompt.tsx'
import { MAX_SCANNED, sentPart } from './selection.ts'

/** Answers a question about the text that was selected in the terminal. */
export function AiAsk({ selection }: { selection: string }) {
  const { t } = useTranslation('terminal')
  const request = useAiRequest()
  const [question, setQuestion] = useState('')
  const [answer, setAnswer] = useState<AiResult>()

  async function ask(): Promise<void> {
    const prompt = question.trim()
    if (prompt === '') return
    // An empty selection makes this an empty string, and spreading that adds no property, so the
    // request has no selectedText key at all.
    const selectedText = selection && { selectedText: selection.slice(0, MAX_SCANNED) }
    const result = await request.run({ kind: 'ask', prompt, ...selectedText })
    // Without a result, the previous answer stays on screen.
    if (result) setAnswer(result)
  }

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

function SentSelection({ selection }: { selection: string }) {
  const { t } = useTranslation('terminal')
  if (selection === '') return <Notice>{t('ai.sentNothing')}</Notice>
  // This computes the part for display, while ask passes on a longer slice of up to MAX_SCANNED
  // characters.
  const sent = sentPart(selection)
  // Counted in UTF-16 units, like sent.length, so the two can be compared to tell whether the
  // selection was cut.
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

function Answer({ text, truncated }: AiResult) {
  const { t } = useTranslation('terminal')
  // Ties the section to its heading, so that a screen reader announces the section by the
  // heading's text.
  const titleId = useId()
  return (
    <section aria-labelledby={titleId} className="flex flex-col items-start gap-2">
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
