import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../controls/Button.tsx'
import { copyText } from '../clipboard.ts'

export function CodeBlock({ children: text }: { children: string }) {
  const { t } = useTranslation()
  // By text: a block that has come to show another key must not say that this one was copied.
  const [copied, setCopied] = useState<string>()
  async function copy() {
    if (await copyText(text)) setCopied(text)
  }
  return (
    <div className="flex items-start gap-2 rounded-lg bg-hover p-1.5 pl-3">
      <code className="min-w-0 flex-1 py-1 text-sm/5 break-all whitespace-pre-wrap select-text">{text}</code>
      <Button size="sm" className="min-w-14" onClick={() => void copy()}>
        {t(copied === text ? 'actions.ok' : 'actions.copy')}
      </Button>
    </div>
  )
}
