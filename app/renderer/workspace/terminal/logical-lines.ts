import type { IBuffer } from '@xterm/xterm'

/** The text of a buffer, with the rows of a wrapped line joined. */
export function logicalLines(buffer: IBuffer): string[] {
  const lines: string[] = []
  for (let row = 0; row < buffer.length; row++) {
    const line = buffer.getLine(row)!
    const text = line.translateToString(!buffer.getLine(row + 1)?.isWrapped)
    lines.push(line.isWrapped ? (lines.pop() ?? '') + text : text)
  }
  return lines
}
