import type { IMarker, Terminal } from '@xterm/xterm'
import type { PromptMarkKind } from '#core-model/terminal/prompt-marks'
import { firstRowOfLine } from './read-lines.ts'

const MAX_PROMPTS = 200
const MAX_TYPED_LINES = 500

/** From a prompt to the output of its command. */
type Region = [start: IMarker, end: IMarker]

/** A marker that follows a row of the normal screen while the buffer scrolls. */
export function markRow(terminal: Terminal, row: number): IMarker {
  const { baseY, cursorY } = terminal.buffer.normal
  return terminal.registerMarker(row - baseY - cursorY)
}

/** Finds the rows that hold a prompt or a typed command, from the shell's marks and the Enter key. */
export function trackPromptRows(terminal: Terminal) {
  const regions: Region[] = []
  const typedLines: IMarker[] = []
  let openPrompt: IMarker | undefined
  /** Without marks for output, an open prompt would never end. */
  let marksOutput = false

  function onPromptMark(kind: PromptMarkKind): void {
    if (terminal.buffer.active.type !== 'normal') return
    if (kind === 'A') {
      openPrompt?.dispose()
      openPrompt = terminal.registerMarker()
    } else if (kind === 'C' && openPrompt) {
      marksOutput = true
      regions.push([openPrompt, terminal.registerMarker()])
      openPrompt = undefined
      if (regions.length > MAX_PROMPTS) for (const marker of regions.shift()!) marker.dispose()
    }
  }

  function onInput(text: string): void {
    const buffer = terminal.buffer.active
    if (!text.includes('\r') || buffer.type !== 'normal') return
    typedLines.push(markRow(terminal, firstRowOfLine(buffer, buffer.baseY + buffer.cursorY)))
    if (typedLines.length > MAX_TYPED_LINES) typedLines.shift()!.dispose()
  }

  const typing = terminal.onData(onInput)

  return {
    onPromptMark,
    has(row: number): boolean {
      // The marker of a row that has left the buffer has line -1.
      const isInRegion = ([{ line: start }, { line: end }]: Region) =>
        start >= 0 && row >= start && row < Math.max(end, start + 1)
      const open = openPrompt?.line ?? -1
      return (
        row === open ||
        (marksOutput && open >= 0 && row > open) ||
        typedLines.some(({ line }) => line === row) ||
        regions.some(isInRegion)
      )
    },
    dispose(): void {
      for (const held of [typing, ...regions.flat(), ...typedLines, openPrompt]) held?.dispose()
    },
  }
}
