import { FitAddon } from '@xterm/addon-fit'
import type { LigaturesAddon } from '@xterm/addon-ligatures'
import { type ISearchOptions, SearchAddon } from '@xterm/addon-search'
import { SerializeAddon } from '@xterm/addon-serialize'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { WebLinksAddon } from '@xterm/addon-web-links'
import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { createLogger } from '#core-model/logger'
import type { TerminalOptions, TerminalTheme } from '#core-model/settings/settings-records'
import { beforeNextShell } from '#core-model/terminal/next-shell'
import { PROMPT_MARK, type PromptMarkKind, parsePromptMark } from '#core-model/terminal/prompt-marks'
import { i18n } from '../../i18n/i18n.ts'
import { isComposing } from '../../commands/accelerators.ts'
import { type TerminalHighlighter, attachHighlighter } from '../highlight/highlighter.ts'
import { speakToScreenReader } from './announcer.ts'
import { joinBoxLines } from './box-drawing.ts'
import { blurCheaply } from './blur.ts'
import { showColoursPerFrame } from './colour-changes.ts'
import { parseClipboardWrite } from './clipboard-write.ts'
import { keepReversedText } from './reversed-text.ts'
import { sendComposedText } from './composition.ts'
import { blinkByTimer } from './cursor-blink.ts'
import { fitText, type TerminalSize } from './fit-text.ts'
import { createFloodWriter } from './flood.ts'
import { isFontLoaded, loadFont } from './font-faces.ts'
import { keyInput } from './keys.ts'
import { limitWork, parseAtOnce } from './limits.ts'
import { keepLinksWithoutMarkers } from './links.ts'
import { searchWrappedLinesOnce } from './long-line-search.ts'
import { trimNarrowerScreen } from './narrower-screen.ts'
import { leaveClicksToProgram, scrollProgramByNotches } from './mouse.ts'
import { forgetOldSelection } from './old-selection.ts'
import { printPlainTextFast } from './plain-text.ts'
import { shareStyles } from './shared-styles.ts'
import { showInvalidBytes } from './utf8-decoder.ts'
import './terminal.css'

const logger = createLogger('terminal-ui')

export interface TerminalHooks {
  onLink?(url: string): void
  /** A program asks to set the clipboard. */
  onOsc52?(text: string): void
  onTitle?(title: string): void
  onCwd?(text: string): void
  onBell?(): void
  /** A program has taken the whole screen, or given it back. */
  onPromptMark?(kind: PromptMarkKind, rest: string): void
}

export interface SearchOptions {
  caseSensitive?: boolean
  regex?: boolean
  wholeWord?: boolean
  incremental?: boolean
  highlight?: boolean
  direction?: 'next' | 'prev'
}

export interface TerminalController {
  /** The widget itself, for everything without a method here. */
  readonly raw: Terminal
  /** `done` is called when the widget has parsed this output, which can only then be acknowledged. */
  write(data: string | Uint8Array, done?: () => void): void
  isOnScreen(): boolean
  /** Whether output arrives faster than the widget can show it. */
  isBehind: () => boolean
  highlightStats: TerminalHighlighter['stats']
  paste(text: string): void
  onInput(listener: (text: string) => void): () => void
  /** Each character represents one byte. */
  onBinary(listener: (text: string) => void): () => void
  onResize(listener: (size: TerminalSize) => void): () => void
  /** While hidden, this waits until the terminal is shown again. */
  fit(): void
  /**
   * Keeps this size in any container, with smaller text if needed. Without a size, the terminal fills its container
   * again.
   */
  holdSize(size?: TerminalSize): void
  setOptions(patch: Partial<TerminalOptions>): void
  search(query: string, options?: SearchOptions): boolean
  onSearchResults(listener: (results: { index: number; count: number }) => void): () => void
  clearSearch(): void
  clear(): void
  reset(): void
  /** Prepares for the next shell, and keeps the text. `isCleared`: that shell begins with an empty screen, as Mosh does. */
  startOver(isCleared?: boolean): void
  getSelection(): string
  serialize(): string
  focus(): void
  blur(): void
  modes(): { appCursor: boolean; bracketedPaste: boolean }
  dispose(): void
}

/** The widget passes on titles of up to ten megabytes. */
const MAX_TITLE_LENGTH = 512
const SEARCH_DECORATIONS = {
  matchBackground: '#6b5a00',
  matchBorder: '#b39b00',
  matchOverviewRuler: '#b39b00',
  activeMatchBackground: '#c25e00',
  activeMatchBorder: '#ffb74d',
  activeMatchColorOverviewRuler: '#ffb74d',
}

/** Fits the terminal to its element, unless it has a recorded size. */
export function createTerminal(
  element: HTMLElement,
  options: TerminalOptions,
  hooks: TerminalHooks = {},
  { fitted = true }: { fitted?: boolean } = {},
): TerminalController {
  let { theme, backgroundAlpha = 1, backspace, fontSize } = options
  let heldSize: TerminalSize | undefined
  let wantedFont: string | undefined
  let ligatures: Promise<LigaturesAddon | undefined> | undefined

  Terminal.strings.promptLabel = i18n.t('terminal:screenReader.input')
  const openLink = (url: string) => hooks.onLink?.(url)
  const terminal = new Terminal({
    allowProposedApi: true,
    // The widget would log each byte that it cannot parse, which takes seconds in a binary file.
    logLevel: 'off',
    linkHandler: { activate: (_event, url) => openLink(url) },
    theme: widgetTheme(theme, backgroundAlpha),
    ...widgetOptions(options),
    fontFamily: isFontLoaded(options.fontFamily) ? options.fontFamily : 'monospace',
    minimumContrastRatio: options.minimumContrastRatio ?? 1,
  })
  const fitter = new FitAddon()
  const search = new SearchAddon()
  const serialize = new SerializeAddon()
  for (const addon of [
    fitter,
    search,
    serialize,
    new WebLinksAddon((_event, url) => openLink(url)),
    new Unicode11Addon(),
  ])
    terminal.loadAddon(addon)
  terminal.unicode.activeVersion = '11'

  // Each problem is logged once: a program that repeats it would push everything else out of the log.
  const loggedProblems = new Set<string>()
  terminal.parser.registerOscHandler(52, (sequence) => {
    const write = parseClipboardWrite(sequence)
    if (write && 'text' in write) hooks.onOsc52?.(write.text)
    else if (write && !loggedProblems.has(write.problem)) {
      loggedProblems.add(write.problem)
      logger.warn(write.problem, { length: write.length })
    }
    return true
  })
  terminal.parser.registerOscHandler(PROMPT_MARK, (sequence) => {
    const mark = parsePromptMark(sequence)
    if (mark) {
      highlighter.onPromptMark(mark.kind)
      hooks.onPromptMark?.(mark.kind, mark.rest)
    }
    return true
  })
  terminal.parser.registerOscHandler(7, (sequence) => {
    hooks.onCwd?.(sequence)
    return true
  })
  terminal.onTitleChange((title) => hooks.onTitle?.(title.slice(0, MAX_TITLE_LENGTH)))
  terminal.onBell(() => hooks.onBell?.())
  terminal.buffer.onBufferChange(({ type }) => {
    // For the shortcuts, which see every key first.
    element.toggleAttribute('data-full-screen', type === 'alternate')
  })
  terminal.attachCustomKeyEventHandler((event) => {
    // The widget would lose the next key without text, such as the Enter after a "~" that AltGr and a space have typed.
    if (event.key === 'AltGraph') return false
    const input = event.type === 'keydown' && !isComposing(event) && keyInput(event, backspace)
    if (!input) return true
    event.preventDefault()
    terminal.input(input)
    return false
  })
  terminal.open(element)
  // Selections and typed text pass through this field, and the browser would save them like form data.
  terminal.textarea?.setAttribute('autocomplete', 'off')
  paintGround()
  limitWork(terminal)
  sendComposedText(terminal)
  keepLinksWithoutMarkers(terminal)
  showInvalidBytes(terminal)
  printPlainTextFast(terminal)
  searchWrappedLinesOnce(search, terminal)
  trimNarrowerScreen(terminal)
  joinBoxLines(terminal)
  blurCheaply(terminal)
  keepReversedText(terminal)
  forgetOldSelection(terminal)
  showColoursPerFrame(terminal)
  leaveClicksToProgram(terminal, element)
  scrollProgramByNotches(terminal)
  const stopBlinking = blinkByTimer(terminal, element)
  const stopSharing = shareStyles(terminal)
  const stopSpeaking = speakToScreenReader(terminal)
  const writer = createFloodWriter(terminal)
  setLigatures(options.ligatures)

  // A hidden widget stops drawing, and a new size would then scroll it by the lost rows. This observer is created after
  // the widget's own, so it is notified after the widget.
  let isOnScreen = true
  const fit = () => {
    if (!fitted || !isOnScreen) return
    if (heldSize) fitText(terminal, fitter, fontSize)
    else fitter.fit()
  }
  const sight = new IntersectionObserver((entries) => {
    isOnScreen = entries.at(-1)!.isIntersecting
    fit()
  })
  sight.observe(element)
  const highlighter = attachHighlighter(terminal, { isOnScreen: () => isOnScreen, isBehind: writer.isBehind })
  highlighter.setOptions(options)
  setFont(options.fontFamily)

  /** The widget measures a font only once, when it is set, so a font that is still loading has to wait. */
  function setFont(family: string): void {
    wantedFont = family
    const apply = () => {
      if (family !== wantedFont || family === terminal.options.fontFamily) return
      terminal.options.fontFamily = family
      fit()
    }
    if (isFontLoaded(family)) apply()
    else void loadFont(family).then(apply)
  }

  /** The background around and behind the cells. */
  function paintGround(): void {
    element.style.setProperty('--ground', theme.background)
  }

  function setLigatures(isOn: boolean): void {
    if (isOn) {
      ligatures ??= loadLigatures(terminal)
      return
    }
    void ligatures?.then((addon) => addon?.dispose())
    ligatures = undefined
  }

  return {
    raw: terminal,
    write: writer.write,
    isOnScreen: () => isOnScreen,
    isBehind: writer.isBehind,
    highlightStats: highlighter.stats,
    paste: (text) => terminal.paste(text),
    onInput: (listener) => stopOf(terminal.onData(listener)),
    onBinary: (listener) => stopOf(terminal.onBinary(listener)),
    onResize: (listener) => stopOf(terminal.onResize(listener)),
    fit,
    holdSize(size) {
      if (size?.cols === heldSize?.cols && size?.rows === heldSize?.rows) return
      heldSize = size
      if (size) terminal.resize(size.cols, size.rows)
      else terminal.options.fontSize = fontSize
      fit()
    },
    setOptions(patch) {
      if (patch.theme || (patch.backgroundAlpha ?? backgroundAlpha) !== backgroundAlpha) {
        theme = patch.theme ?? theme
        backgroundAlpha = patch.backgroundAlpha ?? backgroundAlpha
        terminal.options.theme = widgetTheme(theme, backgroundAlpha)
        paintGround()
      }
      Object.assign(terminal.options, widgetOptions(patch))
      highlighter.setOptions(patch)
      backspace = patch.backspace ?? backspace
      fontSize = patch.fontSize ?? fontSize
      if (patch.ligatures !== undefined) setLigatures(patch.ligatures)
      if (patch.fontFamily) setFont(patch.fontFamily)
      if (patch.fontSize ?? patch.lineHeight) fit()
    },
    search(query, { direction, highlight, ...flags } = {}) {
      const settings: ISearchOptions = { ...flags, ...(highlight && { decorations: SEARCH_DECORATIONS }) }
      return direction === 'prev' ? search.findPrevious(query, settings) : search.findNext(query, settings)
    },
    onSearchResults: (listener) =>
      stopOf(
        search.onDidChangeResults(({ resultIndex, resultCount }) =>
          listener({ index: resultIndex, count: resultCount }),
        ),
      ),
    clearSearch() {
      search.clearDecorations()
      terminal.clearSelection()
    },
    clear: () => writer.write(clearAboveCursor(terminal)),
    reset: () => terminal.reset(),
    startOver(isCleared = false) {
      // Only once the output of the last shell is parsed is it known where that has left the cursor.
      writer.write('', () => {
        const { type, cursorX } = terminal.buffer.active
        const isFullScreen = type === 'alternate'
        // An editor that was lost with its connection may have shown text that was not saved.
        const shown = isFullScreen ? textOnScreen(terminal) : ''
        const reset = beforeNextShell({ isFullScreen, isLineStarted: cursorX > 0 })
        parseAtOnce(terminal, reset + shown)
        const { cursorY } = terminal.buffer.active
        if (isCleared) parseAtOnce(terminal, `\x1b[${terminal.rows}H${'\n'.repeat(cursorY)}\x1b[H`)
      })
    },
    getSelection: () => terminal.getSelection(),
    serialize: () => serialize.serialize(),
    focus: () => terminal.focus(),
    blur: () => terminal.blur(),
    modes: () => ({
      appCursor: terminal.modes.applicationCursorKeysMode,
      bracketedPaste: terminal.modes.bracketedPasteMode,
    }),
    dispose() {
      sight.disconnect()
      stopBlinking()
      stopSharing()
      stopSpeaking()
      wantedFont = undefined
      writer.dispose()
      setLigatures(false)
      highlighter.dispose()
      terminal.dispose()
    },
  }
}

function textOnScreen({ buffer: { active }, rows }: Terminal): string {
  const lines = Array.from({ length: rows }, (_, row) => active.getLine(active.baseY + row)?.translateToString(true))
  // Without a last line break, all of it stays in sight. The next shell starts a new line.
  return lines.join('\r\n').trimEnd()
}

/** Keeps the line of the cursor, which may be half typed. A full-screen program would not draw its screen again. */
function clearAboveCursor({ buffer: { active } }: Terminal): string {
  if (active.type === 'alternate') return ''
  let above = active.cursorY
  while (above > 0 && active.getLine(active.baseY + above)?.isWrapped) above--
  return (above > 0 ? `\x1b[${above}S\x1b[${above}A` : '') + '\x1b[3J'
}

/**
 * Converts the given options to the widget's names. Absent options stay absent, so that a patch changes nothing else.
 */
function widgetOptions(options: Partial<TerminalOptions>) {
  const { boldText, boldIsBright, wordSeparator } = options
  const plain = ['fontSize', 'lineHeight', 'scrollback', 'cursorStyle', 'cursorBlink'] as const
  const optional = ['macOptionIsMeta', 'minimumContrastRatio'] as const
  return {
    ...Object.fromEntries(
      [...plain, ...optional].filter((key) => options[key] !== undefined).map((key) => [key, options[key]]),
    ),
    ...(wordSeparator !== undefined && { wordSeparator }),
    ...(boldText !== undefined && { fontWeightBold: boldText ? ('bold' as const) : ('normal' as const) }),
    // Bold text keeps its colour unless the person has turned on bright colours for it.
    ...(boldIsBright !== undefined && { drawBoldTextInBrightColors: boldIsBright }),
  }
}

/** The widget's default cursor and selection are white, which is invisible in a light theme. */
function widgetTheme(theme: TerminalTheme, alpha?: number): TerminalTheme {
  const { foreground, background } = theme
  return {
    cursor: foreground,
    cursorAccent: background,
    selectionBackground: '#80808066',
    ...translucent(theme, alpha),
  }
}

function translucent(theme: TerminalTheme, alpha = 1): TerminalTheme {
  if (alpha >= 1 || !/^#[0-9a-f]{6}$/i.test(theme.background)) return theme
  const opacity = Math.round(Math.max(0, alpha) * 255)
    .toString(16)
    .padStart(2, '0')
  return { ...theme, background: theme.background.toLowerCase() + opacity }
}

async function loadLigatures(terminal: Terminal): Promise<LigaturesAddon | undefined> {
  try {
    const { LigaturesAddon } = await import('@xterm/addon-ligatures')
    const addon = new LigaturesAddon()
    terminal.loadAddon(addon)
    return addon
  } catch {
    logger.warn('Failed to load the ligatures addon; falling back to disabled')
    return undefined
  }
}

const stopOf =
  (subscription: { dispose(): void }): (() => void) =>
  () =>
    subscription.dispose()
