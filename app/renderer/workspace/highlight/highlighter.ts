import type { IMarker, Terminal } from '@xterm/xterm'
import type { TerminalOptions } from '#core-model/settings/settings-records'
import type { PromptMarkKind } from '#core-model/terminal/prompt-marks'
import type { HighlightSpan } from './claims.ts'
import { NO_HIGHLIGHT } from './config.ts'
import { LINE_BUDGET_MS, MAX_LINE_LENGTH, compileHighlighter, isUnderlined, spanColor } from './engine.ts'
import { type Role, roleColors } from './roles.ts'
import { isDiffHunkHeader, nextDiffState } from './sets/diff.ts'
import { findRunaway } from '../terminal/pattern-trial.ts'
import { type ColourRun, colourRows } from '../terminal/row-colours.ts'
import { markRow, trackPromptRows } from './prompt-rows.ts'
import { type ReadLine, readWindow, startsInDiff } from './read-lines.ts'

/** A pass starts after no output for this long, but at most `MAX_WAIT_MS` after it was first requested. */
const SETTLE_MS = 48
const MAX_WAIT_MS = 240
/** Attempts for a line that times out. The cause is mostly a pause of the window, or the first run of the patterns. */
const MAX_TRIES = 4

interface PaintedLine {
  /** Everything that the line's colours depend on. */
  signature: string
  rows: PaintedRow[]
  triesLeft: number
}

type HighlightOptions = Pick<TerminalOptions, 'highlight' | 'theme' | 'minimumContrastRatio'>

export interface TerminalHighlighter {
  /** Changes only what is given. */
  setOptions(patch: Partial<HighlightOptions>): void
  onPromptMark(kind: PromptMarkKind): void
  stats: () => { passes: number; totalMs: number; maxMs: number; decorations: number }
  dispose(): void
}

interface Display {
  isOnScreen(): boolean
  /** Whether output arrives faster than it can be shown. */
  isBehind: () => boolean
}

/** Keeps the colours of the lines in and around a terminal's viewport current. */
export function attachHighlighter(terminal: Terminal, display: Display): TerminalHighlighter {
  const promptRows = trackPromptRows(terminal)
  const times = { passes: 0, totalMs: 0, maxMs: 0 }
  let options: Partial<HighlightOptions> = {}
  let highlighter = compileHighlighter(NO_HIGHLIGHT)
  let colors = roleColors({})
  let painted: PaintedLine[] = []
  /** Texts that the keyword rules are known to process in time. */
  let tried = new Set<string>()
  let isTrying = false
  /** A pass starts as soon as the terminal is visible again. */
  let isPostponed = false
  /** The first visible row at the last pass. */
  let shownRow = 0
  let timer: number | undefined
  let firstRequest = 0

  function schedule(): void {
    if (!highlighter.active) return
    if (timer === undefined) firstRequest = performance.now()
    else if (performance.now() - firstRequest >= MAX_WAIT_MS - SETTLE_MS) return
    clearTimeout(timer)
    timer = window.setTimeout(() => void run(), SETTLE_MS)
  }

  async function run(): Promise<void> {
    timer = undefined
    isPostponed = !display.isOnScreen()
    if (isPostponed) return
    // Nobody can read lines that rush by, and every marker that a pass sets slows each line that scrolls.
    if (display.isBehind() || isTrying) return schedule()
    shownRow = terminal.buffer.active.viewportY
    if (highlighter.keywords.size > 0) await tryKeywords()
    if (!highlighter.active || terminal.buffer.active.type !== 'normal') return

    const start = performance.now()
    pass()
    const took = performance.now() - start
    Object.assign(times, {
      passes: times.passes + 1,
      totalMs: times.totalMs + took,
      maxMs: Math.max(times.maxMs, took),
    })
  }

  async function tryKeywords(): Promise<void> {
    const { keywords } = highlighter
    const texts = readWindow(terminal).flatMap(({ text }) => (text.length > MAX_LINE_LENGTH ? [] : text))
    const fresh = texts.filter((text) => !tried.has(text))
    isTrying = true
    let runaway: RegExp | undefined
    while ((runaway = await findRunaway([...keywords.keys()], fresh))) keywords.delete(runaway)
    isTrying = false
    if (keywords === highlighter.keywords) tried = new Set(texts)
  }

  function pass(): void {
    const buffer = terminal.buffer.active
    const cursorRow = buffer.baseY + buffer.cursorY
    // Output that arrived during the trial has requested the next pass.
    const isSafe = ({ text }: ReadLine) => highlighter.keywords.size === 0 || tried.has(text)
    const lines = readWindow(terminal)
    const old = new Set(painted)
    const oldByRow = new Map(painted.map((line) => [line.rows[0]!.marker.line, line]))
    let inDiff = highlighter.smart && startsInDiff(buffer, lines[0]!.first)

    painted = lines.flatMap((line) => {
      const { first, last, text, cells } = line
      const isTyped = (first <= cursorRow && cursorRow <= last) || promptRows.has(first)
      const context = { inDiff: inDiff && !isDiffHunkHeader(text), builtins: !isTyped }
      inDiff = nextDiffState(inDiff, text)
      if (text === '' || !isSafe(line)) return []

      const plain = cells.map(({ isPlain }) => Number(isPlain)).join('')
      const signature = [isTyped, context.inDiff, terminal.cols, last - first, plain, text].join()
      const before = oldByRow.get(first)
      const isSame = before?.signature === signature && before.rows.every(({ marker }) => !marker.isDisposed)
      if (isSame && before.triesLeft === 0) {
        old.delete(before)
        return before
      }
      const start = performance.now()
      const spans = highlighter.line(text, context)
      const triesLeft = performance.now() - start > LINE_BUDGET_MS ? (isSame ? before.triesLeft : MAX_TRIES) - 1 : 0
      if (triesLeft > 0) schedule()
      return { signature, triesLeft, rows: paint(terminal, line, spans, colors) }
    })
    for (const { rows } of old) erase(terminal, rows)
  }

  function startAfresh(): void {
    for (const { rows } of painted.splice(0)) erase(terminal, rows)
    clearTimeout(timer)
    timer = undefined
    schedule()
  }

  const stopColouring = colourRows(terminal, (row) => {
    for (const { rows } of painted) for (const { marker, runs } of rows) if (marker.line === row) return runs
    return []
  })
  const subscriptions = [
    terminal.onWriteParsed(schedule),
    terminal.onResize(schedule),
    // Not `onScroll`, which is called for every line of a flood.
    terminal.onRender(() => (isPostponed || terminal.buffer.active.viewportY !== shownRow) && schedule()),
    // At once: the old colours would cover the same rows of a full-screen program.
    terminal.buffer.onBufferChange(startAfresh),
  ]

  return {
    setOptions(patch) {
      const { highlight, theme, minimumContrastRatio } = { ...options, ...patch }
      const wanted = { highlight, theme, minimumContrastRatio }
      // This redraws everything, which a new font size does not need.
      if (JSON.stringify(wanted) === JSON.stringify(options)) return
      options = wanted
      highlighter = compileHighlighter(highlight ?? NO_HIGHLIGHT)
      colors = roleColors(theme ?? {}, minimumContrastRatio)
      tried = new Set()
      startAfresh()
    },
    onPromptMark: promptRows.onPromptMark,
    stats: () => ({ ...times, decorations: painted.flatMap(({ rows }) => rows.flatMap(({ runs }) => runs)).length }),
    dispose() {
      highlighter = compileHighlighter(NO_HIGHLIGHT)
      startAfresh()
      stopColouring()
      for (const held of [...subscriptions, promptRows]) held.dispose()
    },
  }
}

interface PaintedRow {
  marker: IMarker
  runs: ColourRun[]
}

/** Turns the spans of a line into decorations of its rows. */
function paint(terminal: Terminal, line: ReadLine, spans: HighlightSpan[], colors: Record<Role, string>): PaintedRow[] {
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

function erase(terminal: Terminal, rows: PaintedRow[]): void {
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
    if (run?.row === row && column <= run.x + run.width) run.width = column + width - run.x
    else runs.push({ row, x: column, width })
  }
  return runs
}
