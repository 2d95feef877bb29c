import type { ClipboardEvent } from 'react'

/** A command may be printed over several lines. A field would drop only the line breaks, which changes its words. */
export const pastedLine = ({ clipboardData }: ClipboardEvent): string =>
  clipboardData
    .getData('text/plain')
    .trim()
    .replace(/\\\r?\n\s*/g, ' ')

export function pasteAsLine(event: ClipboardEvent): void {
  event.preventDefault()
  document.execCommand('insertText', false, pastedLine(event))
}
