/*
 * Shows a prepared request and reports the person's decision through answer. Send gives true,
 * while Cancel and closing the dialog in another way give false. Each text comes with spans for
 * its hidden places, which are drawn as labelled marks between the plain pieces.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../kit/controls/Button.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { codeClass, sectionTitleClass } from '../../kit/styles.ts'
import type { AiPreview, OpenPreview } from '../../workspace/ai/preview.ts'

/** Shows exactly what the provider will receive. Nothing is sent without "Send". */
export function AiSendPreview({ preview, answer }: OpenPreview) {
  const { t } = useTranslation('terminal')
  // The selected text and the context are optional, and their sections are left out when absent.
  // The hidden count comes with the preview and is not derived from the spans.
  const { prompt, selectedText, context, hidden } = preview
  return (
    <Dialog
      open
      size="lg"
      onOpenChange={() => answer(false)}
      title={t('ai.preview.title')}
      description={t('ai.preview.intro')}
      footer={
        <>
          <Button onClick={() => answer(false)}>{t('ai.preview.cancel')}</Button>
          <Button autoFocus variant="primary" onClick={() => answer(true)}>
            {t('ai.preview.send')}
          </Button>
        </>
      }
    >
      <p className="font-medium">
        {hidden > 0 ? t('ai.preview.hidden', { count: hidden }) : t('ai.preview.noneHidden')}
      </p>
      <Part title={t('ai.preview.request')} value={prompt} />
      {selectedText && <Part title={t('ai.preview.selected')} value={selectedText} />}
      {context && <Part title={t('ai.preview.context')} value={context} />}
      <div className="flex flex-col gap-1">
        <HelpText>{t('ai.preview.framing')}</HelpText>
        <HelpText>{t('ai.preview.settingHint')}</HelpText>
      </div>
    </Dialog>
  )
}

/**
 * Takes the type of prompt for all three texts, since they share the shape of a text with its
 * spans.
 */
function Part({ title, value }: { title: string; value: AiPreview['prompt'] }) {
  return (
    <section className="flex flex-col gap-1.5">
      <h3 className={sectionTitleClass}>{title}</h3>
      <Marked value={value} />
    </section>
  )
}

/** Focusable, so that it can be scrolled with the keyboard. */
function Marked({ value: { text, spans } }: { value: AiPreview['prompt'] }) {
  const { t } = useTranslation('terminal')
  const parts: ReactNode[] = []
  // The end of what has been output so far. The spans must be in ascending order and must not
  // overlap, or text would be repeated or lost.
  let at = 0
  // For "login [REDACTED]" with a span from 6 to 16, this adds "login " and then a mark with
  // "[REDACTED]", and nothing is left for the end.
  for (const { start, end, kind } of spans) {
    const name = t(`ai.preview.kind.${kind}`)
    parts.push(
      text.slice(at, start),
      <mark
        key={start}
        title={name}
        aria-label={t('ai.preview.hiddenItem', { kind: name })}
        className="rounded-xs bg-warning-surface px-0.5 text-text"
      >
        {text.slice(start, end)}
      </mark>,
    )
    // The next plain piece starts right after this mark. After the loop, the text from here on is
    // output, which is the whole text when there are no spans.
    at = end
  }
  return (
    <pre tabIndex={0} className={`${codeClass} max-h-48 overflow-y-auto`}>
      {parts}
      {text.slice(at)}
    </pre>
  )
}
