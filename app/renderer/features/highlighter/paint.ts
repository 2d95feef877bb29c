import type { IDecoration, IMarker, Terminal } from '@xterm/xterm'
import type { HighlightSpan } from '../../workspace/highlight/claims.ts'
import { isUnderlined, spanColor } from '../../workspace/highlight/engine.ts'
import type { Role } from '../../workspace/highlight/roles.ts'
import { markRow } from './prompt-rows.ts'
import type { ReadLine } from './read-lines.ts'

export interface PaintedLine {
  /** One for each row. Disposing of one takes its decorations along. */
  markers: IMarker[]
  decorations: IDecoration[]
}

/** Lays the colours over the cells; what the terminal holds stays as it is. */
export function paint(
  terminal: Terminal,
  line: ReadLine,
  spans: HighlightSpan[],
  colors: Record<Role, string>,
): PaintedLine {
  const markers = Array.from({ length: line.last - line.first + 1 }, (_, at) => markRow(terminal, line.first + at))
  const decorations = spans.flatMap((span) =>
    runsOf(line, span).flatMap(({ row, x, width }) => {
      const foregroundColor = spanColor(span, colors)
      const marker = markers[row - line.first]!
      const decoration = terminal.registerDecoration({ marker, x, width, foregroundColor, layer: 'bottom' })
      decoration?.onRender((element) => {
        if (isUnderlined(span)) element.style.borderBottom = `1px solid ${foregroundColor}`
        // The colour is in the text. Hundreds of empty boxes would be laid out and painted at every frame.
        else element.classList.toggle('hidden!', true)
      })
      return decoration ?? []
    }),
  )
  return { markers, decorations }
}

export function erase({ markers, decorations }: PaintedLine): void {
  // Decorations first: the widget finds them by the row of their marker.
  for (const held of [...decorations, ...markers]) held.dispose()
}

/** The pieces of a span within one row. Only the person's own rules paint over a program's colours. */
function runsOf({ cells }: ReadLine, span: HighlightSpan) {
  const runs: { row: number; x: number; width: number }[] = []
  for (const { row, column, width, isPlain } of cells.slice(span.start, span.end)) {
    if (!isPlain && 'role' in span) continue
    const run = runs.at(-1)
    if (run?.row === row && column <= run.x + run.width) run.width = column + width - run.x
    else runs.push({ row, x: column, width })
  }
  return runs
}
