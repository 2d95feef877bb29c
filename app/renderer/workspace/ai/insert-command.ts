import { utf8 } from '#core-model/bytes'
import { stripControlChars } from '#core-model/text/unsafe-text'
import { openDialog } from '../dialogs.ts'
import { notifyError } from '../notices.ts'
import { getController } from '../runtime/runtimes.ts'
import { insertHere } from '../snippets/typing.ts'
import { LINE_BREAK } from '../terminal/paste-guard.ts'

/**
 * Inserts a command from AI at the prompt, and never runs it. Several lines are pasted at once, after a confirmation.
 */
export function insertAiCommand(paneId: string, command: string): void {
  const lines = command.split(LINE_BREAK).map((line) => stripControlChars(line))
  const isFilled = (line: string) => line.trim() !== ''
  const kept = lines.slice(lines.findIndex(isFilled), lines.findLastIndex(isFilled) + 1)
  const [firstLine] = kept
  if (firstLine === undefined) return
  if (kept.length === 1) return void insertHere(paneId, firstLine).catch(notifyError)
  const text = kept.join('\n')
  openDialog({
    kind: 'aiInsert',
    paneId,
    text,
    firstLine,
    lineCount: kept.length,
    byteLength: utf8(text).length,
    bracketed: takesPastes(paneId),
  })
}

/** Returns "unsafe" if the program has turned off bracketed paste meanwhile, and would run each line as it arrives. */
export function approveAiInsert(paneId: string, text: string): 'pasted' | 'unsafe' | 'gone' {
  if (!getController(paneId)) return 'gone'
  if (!takesPastes(paneId)) return 'unsafe'
  insertHere(paneId, text).catch(notifyError)
  return 'pasted'
}

const takesPastes = (paneId: string): boolean => getController(paneId)?.modes().bracketedPaste ?? false
