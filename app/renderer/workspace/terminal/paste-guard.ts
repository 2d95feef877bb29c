import { utf8 } from '#core-model/bytes'
import { PASTE_WARN_BYTES, PASTE_WARN_LINES } from '#core-model/terminal/paste-limits'

export const LINE_BREAK = /\r\n|[\r\n]/

export interface PasteCheck {
  needsConfirm: boolean
  /** The text to paste. The original is never pasted, even with the warning off. */
  sanitized: string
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
  const lines = sanitized === '' ? [] : sanitized.split(LINE_BREAK)
  const byteLength = utf8(sanitized).length
  const needsConfirm = !disabled && (lines.length >= PASTE_WARN_LINES || byteLength >= PASTE_WARN_BYTES)
  // A final line break runs the line before it, but begins none.
  const lineCount = lines.length - Number(lines.at(-1) === '')
  return { needsConfirm, sanitized, lineCount, byteLength }
}
