import type { IBuffer, IMarker, Terminal } from '@xterm/xterm'
import { isSecretPromptLine } from '#core-model/terminal/last-line'
import { i18n } from '../../i18n/i18n.ts'
import { useScreenReader } from '../../state/screen-reader.ts'
import { innerParts } from './inner.ts'

/** Output comes in pieces. A shorter pause would speak half lines, a longer one would delay the answer to a key. */
const PAUSE_MS = 100
/** Nobody listens to more lines than these. Only the last ones are read then, once the output has come to rest. */
const MAX_LINES = 20
const LAST_LINES = 3
const FLOOD_PAUSE_MS = 700
/** Output that never rests is read from time to time. */
const MAX_SILENCE_MS = 5000
/** A reader takes in one change after another, so what is said comes before the rows in which it can read the screen. */
const ROWS_DELAY_MS = 500
/** A fast voice. What is printed while it speaks waits for it, so that it never falls behind the screen. */
const MS_PER_CHARACTER = 30

/** What a screen reader knows of the screen. */
interface Place {
  /** The first row of the cursor's line, wherever it has scrolled since. */
  marker: IMarker
  line: string
  column: number
  /** Where the person's own text begins, after the prompt. */
  start: number
  /** What is typed there must not be spoken, even if the program shows it. */
  isSecret: boolean
  /** The first line of the screen. */
  top: number
  rows: string[]
}

/** Speaks while a screen reader runs, and costs nothing before. Returns the function that stops it. */
export function speakToScreenReader(terminal: Terminal): () => void {
  let stop: (() => void) | undefined
  function follow(isRunning: boolean): void {
    stop?.()
    // The widget then keeps a copy of the text for it, so drawing takes longer.
    terminal.options.screenReaderMode = isRunning
    stop = isRunning ? announce(terminal) : undefined
  }
  follow(useScreenReader.getState())
  const unsubscribe = useScreenReader.subscribe(follow)
  return () => {
    unsubscribe()
    stop?.()
  }
}

/**
 * Says once what is new, and where the cursor has gone. The widget itself would repeat everything since the last key, fall
 * silent after 20 lines, and not follow the cursor.
 */
function announce(terminal: Terminal): () => void {
  const { speech } = innerParts(terminal)
  const { buffer, element, textarea } = terminal
  /** Typed characters that the program has not shown yet. The reader has said them already. */
  let typed = ''
  /** The last key, until the program has answered it. */
  let key = ''
  /** Whoever comes to the terminal hears where its cursor is, even if nothing is new. */
  let hasCome = false
  let timer: number | undefined
  let waitingSince: number | undefined
  let spokenUntil = 0
  const places: { normal?: Place; alternate?: Place } = {}
  places[buffer.active.type] = look()

  let copying: number | undefined
  speech._handleChar = () => {}
  speech._handleKey = () => {}
  speech._refreshRows = () => (copying ??= window.setTimeout(copyRows, ROWS_DELAY_MS))

  /** The widget would write all rows between the cursor and a clock, and keep the reader busy for a second. */
  function copyRows(): void {
    copying = undefined
    const { active } = buffer
    speech._rowElements.forEach((row, index) => {
      const line = active.viewportY + index
      const text = active.getLine(line)?.translateToString(true) || '\u00a0'
      if (row.ariaPosInSet !== `${line + 1}` || row.textContent !== text) speech._renderRows(index, index)
    })
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (['Shift', 'Control', 'Alt', 'AltGraph', 'Meta'].includes(event.key)) return
    // A reader stops speaking at each key.
    spokenUntil = 0
    hasCome = false
    key = event.key
    if (key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey) typed += key
    // It would read where the cursor goes in the widget's field, which holds only what was typed.
    if (isCursorKey(key)) event.preventDefault()
  }

  function onFocus(): void {
    hasCome = true
    onOutput()
  }

  function onOutput(): void {
    // Panes side by side would all speak at once. Whoever comes to one hears what is new.
    const focused = document.activeElement?.closest('.xterm')
    if (focused && focused !== element) return
    const now = performance.now()
    waitingSince ??= now
    const { baseY, cursorY, type } = buffer.active
    const pause = baseY + cursorY - firstUnread(places[type]) > MAX_LINES ? FLOOD_PAUSE_MS : PAUSE_MS
    const rest = Math.min(pause, waitingSince + MAX_SILENCE_MS - now)
    clearTimeout(timer)
    timer = window.setTimeout(speak, Math.max(spokenUntil - now, rest))
  }

  function speak(): void {
    waitingSince = undefined
    const { type } = buffer.active
    const before = places[type]
    const place = look()
    const isSameLine = before?.marker.line === place.marker.line
    // A program may show what is typed there.
    if (isSameLine && before.isSecret) return place.marker.dispose()
    if (isSameLine && key) place.start = before.start
    const unshown = typed
    const text = news(place, before).join('\n').trim() || (hasCome ? place.line.trim() : '')
    hasCome = false
    if (text || !isSameLine || place.line !== before.line || place.column !== before.column) {
      key = ''
      // Programs take some keys without showing them.
      if (typed === unshown) typed = ''
    }
    before?.marker.dispose()
    places[type] = place
    if (type === 'normal') places.alternate = undefined
    if (!text) return
    spokenUntil = performance.now() + text.length * MS_PER_CHARACTER
    // Of an element that changes, a reader repeats all of the text. It takes the same text again for an echo.
    const piece = document.createElement('div')
    piece.textContent = speech._liveRegion.textContent === text ? text + '\u00a0' : text
    speech._liveRegion.replaceChildren(piece)
  }

  /** Markers that were cleared with their line are at -1. */
  const firstUnread = (before?: Place) => (before && before.marker.line >= 0 ? before.marker.line : buffer.active.baseY)

  function look(): Place {
    const { active } = buffer
    const cursor = active.baseY + active.cursorY
    let first = cursor
    while (first > active.baseY && active.getLine(first)?.isWrapped) first--
    let last = cursor
    while (active.getLine(last + 1)?.isWrapped) last++
    const beforeCursor =
      rowsOf(active, first, cursor - 1).join('') + active.getLine(cursor)!.translateToString(false, 0, active.cursorX)
    const column = beforeCursor.length
    return {
      marker: terminal.registerMarker(first - cursor),
      line: rowsOf(active, first, last).join('').trimEnd().padEnd(column),
      column,
      start: column,
      isSecret: isSecretPromptLine(beforeCursor),
      top: active.baseY,
      rows: rowsOf(active, active.baseY, active.baseY + terminal.rows - 1).map((row) => row.trimEnd()),
    }
  }

  function news({ marker, line, column, top, rows }: Place, before?: Place): string[] {
    const { type, cursorY } = buffer.active
    const isFullScreen = type === 'alternate'
    // Pagers wait there for keys that move the text above.
    const isAtBottom = cursorY === terminal.rows - 1
    const isNew = (row: string) => !before?.rows.includes(row) && !(before?.isSecret && row.startsWith(before.line))
    if (before?.marker.line === marker.line) {
      if (line !== before.line) {
        // Programs like top draw their whole screen again and again. In tmux, every new line may do so.
        const above = rows.slice(0, marker.line - top)
        const isRedrawn = !key && top === before.top && above.some((row, index) => row !== before.rows[index])
        if (isRedrawn && !isFullScreen) return []
        const text = edit(before, line, column)
        return text && key && isFullScreen && isAtBottom ? rows.filter(isNew) : [text]
      }
      if (!key) return []
      return column === before.column ? rows.filter(isNew) : [nameOf(line.charAt(column))]
    }
    if (isFullScreen) {
      // An editor has letters that move the cursor, too. It then shows the new place below.
      const isMove = isCursorKey(key) || (key.length === 1 && !rows.slice(0, cursorY + 1).some(isNew))
      if (isMove && !isAtBottom) return [line.trim() || i18n.t('terminal:screenReader.blank')]
      // Editors fill the rows below a short file with the same mark.
      const isRead = (row: string, index: number) => row !== rows[index - 1] && (before ? isNew(row) : index < cursorY)
      return rows.filter((row, index) => index === cursorY || isRead(row, index))
    }
    const from = firstUnread(before)
    if (from > marker.line) return [line]
    const lines = linesOf(buffer.active, Math.max(from, marker.line - MAX_LINES), marker.line)
    if (marker.line - from > MAX_LINES) return [i18n.t('terminal:screenReader.flood'), ...lines.slice(-LAST_LINES)]
    if (before?.marker.line === from) lines[0] = before.isSecret ? '' : edit(before, lines[0]!)
    return lines
  }

  /** What has become of a line that was read before. */
  function edit({ line: before, column, start }: Place, line: string, end = line.length): string {
    const isSamePrompt = line.startsWith(before.slice(0, start))
    if (key === 'ArrowUp' || key === 'ArrowDown') return line.slice(isSamePrompt ? start : 0)
    const isErased =
      key && end < column && line.startsWith(before.slice(0, end)) && line.slice(end) === before.slice(column)
    if (isErased) return key === 'Backspace' ? nameOf(before.slice(end, column)) : ''
    if (line.startsWith(before.trimEnd())) return withoutEcho(line.slice(before.length, key ? end : undefined))
    if (key && line.startsWith(before.slice(0, column))) return withoutEcho(line.slice(column, end))
    return line.slice(key && isSamePrompt ? start : 0)
  }

  function withoutEcho(text: string): string {
    let length = 0
    while (length < typed.length && text[length] === typed[length]) length++
    typed = typed.slice(length)
    return text.slice(length)
  }

  textarea!.addEventListener('keydown', onKeyDown, true)
  textarea!.addEventListener('focus', onFocus)
  // While the widget is hidden, it draws nothing, and nothing that it says would be heard.
  const subscription = terminal.onRender(onOutput)
  return () => {
    clearTimeout(timer)
    clearTimeout(copying)
    subscription.dispose()
    textarea!.removeEventListener('keydown', onKeyDown, true)
    textarea!.removeEventListener('focus', onFocus)
  }
}

/** Readers leave out spaces. */
function nameOf(text: string): string {
  if (text === ' ') return i18n.t('terminal:screenReader.space')
  return text || i18n.t('terminal:screenReader.blank')
}

const isCursorKey = (key: string) => /^(?:Arrow|Page|Home|End)/.test(key)

function rowsOf(buffer: IBuffer, first: number, last: number): string[] {
  const rows: string[] = []
  for (let row = first; row <= last; row++) rows.push(buffer.getLine(row)?.translateToString() ?? '')
  return rows
}

/** A line that is wrapped has several rows. */
function linesOf(buffer: IBuffer, first: number, last: number): string[] {
  const lines: string[] = []
  rowsOf(buffer, first, last).forEach((row, index) => {
    if (index > 0 && buffer.getLine(first + index)!.isWrapped) lines.push(lines.pop()! + row)
    else lines.push(row)
  })
  return lines.map((line) => line.trimEnd())
}
