import { withoutSequences } from '../terminal/last-line.ts'
import { cutText } from '../text/cut-text.ts'

/** The last lines of a command's output, without colours and empty lines. */
export function outputPreview(text: string, lines = 4, width = 200): string[] {
  return withoutSequences(text)
    .replace(/[\u0000-\u0008\u000b-\u001f\u007f-\u009f]/g, '')
    .split('\n')
    .map((line) => line.trimEnd())
    .filter((line) => line !== '')
    .slice(-lines)
    .map((line) => (line.length > width ? `${cutText(line, width)}…` : line))
}
