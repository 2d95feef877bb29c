import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../controls/Button.tsx'
import { copyText } from '../clipboard.ts'
import { codeClass } from '../styles.ts'
import { CodeText } from './CodeText.tsx'

export interface CodeBlockProps {
  children: string
  /** Replaces the default copying, for secrets. Returns whether the text was copied. */
  onCopy?: (text: string) => Promise<boolean>
}

/** An option such as "-p" or "--no-pager". A longer word may have to wrap in a narrow pane. */
const OPTION = /(?<!\S)(-\S{1,18})(?!\S)/

export function CodeBlock({ children: text, onCopy = copyText }: CodeBlockProps) {
  const { t } = useTranslation()
  const id = useId()
  // Stores the copied text, so that the mark disappears when the block shows another one.
  const [copied, setCopied] = useState<string>()
  async function copy() {
    if (await onCopy(text)) setCopied(text)
  }
  return (
    <div className={`${codeClass} flex items-start gap-2`}>
      <code id={id} className="min-w-0 flex-1">
        {text.split(OPTION).map(keepTogether)}
      </code>
      <Button
        size="sm"
        // Read with the button, unless it is a secret.
        aria-describedby={onCopy === copyText ? id : undefined}
        className="-my-1 -mr-2 min-w-14 font-sans select-none"
        onClick={() => void copy()}
      >
        {t(copied === text ? 'actions.ok' : 'actions.copy')}
      </Button>
    </div>
  )
}

/** Browsers would wrap after the hyphen. The text is split at the options, so these have the odd indices. */
const keepTogether = (part: string, index: number) =>
  index % 2 === 0 ? (
    <CodeText key={index}>{part}</CodeText>
  ) : (
    <span key={index} className="whitespace-nowrap">
      <CodeText>{part}</CodeText>
    </span>
  )
