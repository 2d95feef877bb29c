/*
 * Draws each line as a block span and each segment as an inline span in its own colour; array
 * positions serve as keys, since segments carry no id.
 */
import { cn } from '../../kit/cn.ts'
import type { HighlightSegment } from './engine.ts'

/** Highlighted lines, truncated at the width of their container. */
export function Segments({ lines }: { lines: readonly HighlightSegment[][] }) {
  return lines.map((segments, line) => (
    <span key={line} className="block overflow-hidden whitespace-pre">
      {segments.map(({ text, color, bold, underline }, at) => (
        <span key={at} style={{ color }} className={cn(bold && 'font-bold', underline && 'underline')}>
          {text}
        </span>
      ))}
    </span>
  ))
}
