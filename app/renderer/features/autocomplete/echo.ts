import type { Terminal } from '@xterm/xterm'

/** Whether the typed text is shown before the cursor. */
export function isEchoed({ buffer: { active } }: Terminal, typed: string): boolean {
  let row = active.baseY + active.cursorY
  let shown = active.getLine(row)?.translateToString(false, 0, active.cursorX) ?? ''
  while (shown.length < typed.length && active.getLine(row)?.isWrapped)
    shown = (active.getLine(--row)?.translateToString(false) ?? '') + shown
  return shown.endsWith(typed) || shown.trimEnd().endsWith(typed.trimEnd())
}

/** Some shells show a grey suggestion of their own there, or the time at the end of the row. */
export function isFreeAfterCursor({ buffer: { active } }: Terminal, cells: number): boolean {
  const { baseY, cursorX, cursorY } = active
  const line = active.getLine(baseY + cursorY)
  return !line?.translateToString(true, cursorX, cursorX + cells).trim()
}
