import { utf8 } from '#core-model/bytes'
import { PASTE_WARN_BYTES, PASTE_WARN_LINES } from '#core-model/terminal/paste-limits'

export const LINE_BREAK = /\r\n|[\r\n]/

export interface PasteCheck {
  needsConfirm: boolean
  /** The text to paste. The original is never pasted, even with the warning off. */
  sanitized: string
  /** A final line break counts as a line, since it would run the previous one. */
  lineCount: number
  byteLength: number
}

/**
 * Removes what would control the terminal instead of being typed. ESC is removed last, so that no sequence can be
 * assembled from pieces.
 */
export const sanitizePaste = (text: string): string =>
  text.replace(/\x1b\[20[01]~/g, '').replace(/[\x00-\x08\x0b\x0c\x0e-\x1f]/g, '')

export function pasteGuard(text: string, { disabled = false } = {}): PasteCheck {
  const sanitized = sanitizePaste(text)
  const lineCount = sanitized === '' ? 0 : sanitized.split(LINE_BREAK).length
  const byteLength = utf8(sanitized).length
  const needsConfirm = !disabled && (lineCount >= PASTE_WARN_LINES || byteLength >= PASTE_WARN_BYTES)
  return { needsConfirm, sanitized, lineCount, byteLength }
}
