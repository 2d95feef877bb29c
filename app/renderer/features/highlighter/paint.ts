/*
 * Turns highlighted spans into coloured runs of cells, kept per terminal row together with a
 * marker. paint creates these rows and asks for a redraw; the caller keeps them and hands them to
 * erase later.
 */
import type { IMarker, Terminal } from '@xterm/xterm'
import type { HighlightSpan } from '../../workspace/highlight/claims.ts'
import { isUnderlined, spanColor } from '../../workspace/highlight/engine.ts'
import type { Role } from '../../workspace/highlight/roles.ts'
import type { ColourRun } from '../../workspace/terminal/row-colours.ts'
import { markRow } from './prompt-rows.ts'
import type { ReadLine } from './read-lines.ts'

export interface PaintedRow {
  marker: IMarker
  runs: ColourRun[]
}

/** Turns the spans of a line into decorations of its rows. */
export function paint(
  terminal: Terminal,
  line: ReadLine,
  spans: HighlightSpan[],
  colors: Record<Role, string>,
): PaintedRow[] {
  // Rows without a run get an entry too, so that row - line.first is a valid index: for a line on
  // rows 7 to 9, row 8 is entry 1.
  const rows = Array.from({ length: line.last - line.first + 1 }, (_, at): PaintedRow => ({
    marker: markRow(terminal, line.first + at),
    runs: [],
  }))
  for (const span of spans) {
    const look = { color: spanColor(span, colors), underline: isUnderlined(span) }
    for (const { row, x, width } of runsOf(line, span)) rows[row - line.first]!.runs.push({ x, width, ...look })
  }
  redraw(terminal, rows)
  return rows
}

export function erase(terminal: Terminal, rows: PaintedRow[]): void {
  // Must come before the markers are disposed, since a disposed marker has line -1 and its row
  // could no longer be found.
  redraw(terminal, rows)
  for (const { marker } of rows) marker.dispose()
}

function redraw(terminal: Terminal, rows: PaintedRow[]): void {
  for (const { marker, runs } of rows) {
    const row = marker.line - terminal.buffer.active.viewportY
    if (runs.length > 0 && row >= 0 && row < terminal.rows) terminal.refresh(row, row)
  }
}

/** The parts of a span within one row. Only the person's own rules replace a program's colours. */
function runsOf({ cells }: ReadLine, span: HighlightSpan) {
  const runs: { row: number; x: number; width: number }[] = []
  for (const { row, column, width, isPlain } of cells.slice(span.start, span.end)) {
    if (!isPlain && 'role' in span) continue
    const run = runs.at(-1)
    // Extends the run if the cell touches it. A run at x 4 of width 2 and a cell at column 6 of
    // width 2 give a width of 6 + 2 - 4 = 4. A gap or a new row starts another run.
    if (run?.row === row && column <= run.x + run.width) run.width = column + width - run.x
    else runs.push({ row, x: column, width })
  }
  return runs
}
