import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { readableLink } from '#core-model/external-url'
import { codeClass } from '../styles.ts'
import { CodeText } from './CodeText.tsx'

interface OutsideTextProps {
  /** Who says it, unless that stands above. */
  from?: ReactNode
  isCommand?: boolean
  children: string
}

/**
 * What a host, a program or another person says. In its box, it neither reads as the application's own words nor pushes
 * those out of sight.
 */
export function OutsideText({ from, isCommand = false, children: text }: OutsideTextProps) {
  // Blanks would take the place of what matters.
  const lines = text
    .replace(/\n\s*\n/g, '\n')
    .replace(/(?<=[^\S\n]{100})[^\S\n]+/g, '')
    .replace(/^\n/, '')
    .trimEnd()
  return (
    <figure className="flex min-w-0 flex-col gap-1.5 text-start">
      {from && <figcaption className="text-sm font-semibold wrap-anywhere text-muted">{from}</figcaption>}
      {/* Focusable, so that it can be scrolled with the keyboard. */}
      <pre
        tabIndex={0}
        dir={isCommand ? 'ltr' : 'auto'}
        className={`${codeClass} max-h-[min(14rem,30dvh)] overflow-y-auto`}
      >
        {isCommand ? <CodeText>{lines}</CodeText> : lines}
      </pre>
    </figure>
  )
}

/** A link from outside, and where it leads. */
export function OutsideLink({ url }: { url: string }) {
  const { t } = useTranslation()
  const { host, link } = readableLink(url)
  return (
    <OutsideText isCommand from={host && t('link.leadsTo', { host })}>
      {link}
    </OutsideText>
  )
}
