import type { ISearchOptions, SearchAddon } from '@xterm/addon-search'
import type { IBufferCell, Terminal } from '@xterm/xterm'

/**
 * All internal members of xterm.js that we use, because it has no public API for them. They depend on its exact version:
 * a test asks each of these objects for them.
 */
export interface Inner {
  terminal: InnerTerminal
  search: { _engine: SearchEngine }
  line: InnerLine
  cell: CellWords
  link: InnerLink
}

interface InnerTerminal {
  _core: {
    _renderService: { _isPaused: boolean; _renderer: { value: Renderer } }
    _themeService: { colors: { foreground: { rgba: number } }; _onChangeColors: { fire(colours: unknown): void } }
    _oscLinkService: Links
    /** Speaks to screen readers. Exists only while `screenReaderMode` is on. */
    _accessibilityManager: { value: Speech }
    _syncTextArea(): void
    _inputEvent(event: InputEvent): boolean
    _compositionHelper: {
      /** Returns whether the widget handles the key. */
      keydown(event: KeyboardEvent): boolean
      compositionend(): void
      _isComposing: boolean
      _compositionView: HTMLElement
    }
    _viewport: {
      _sync(): void
      queueSync(): void
      scrollLines(lines: number): void
      scrollToLine(line: number, isAtOnce?: boolean): void
      /** Scrolls the text, which then moves the bar. */
      _onRequestScrollLines: { fire(lines: number): void }
      /** The row to which somebody last scrolled. The widget takes the bar to be there already. */
      _latestYDisp?: number
    }
    _selectionService: { refresh(isByMouse?: boolean): void }
    _inputHandler: InputHandler
    buffer: {
      lines: { length: number; get(row: number): InnerLine }
      scrollTop: number
      scrollBottom: number
      /** The row at the top of the screen. */
      ybase: number
      x: number
      y: number
      getNullCell(): InnerCell
    }
  }
}

interface Speech {
  _liveRegion: HTMLElement
  /** Repeats printed characters. */
  _handleChar(character: string): void
  /** Keeps a typed character until it is printed. */
  _handleKey(key: string): void
  /** Asks for a copy of these rows, later. */
  _refreshRows(start?: number, end?: number): void
  _renderRows(start: number, end: number): void
  _rowElements: HTMLElement[]
}

interface Links {
  /** Returns the number by which the cells of the link refer to it. */
  registerLink(link: InnerLink): number
  addLineToLink(id: number, row: number): void
  getLinkData(id: number): InnerLink | undefined
}

export interface InnerLink {
  uri: string
  id?: string
}

interface InputHandler {
  registerCsiHandler(id: { final: string }, handle: (sequence: { params: Int32Array }) => boolean): void
  /** Returns a promise if a handler wants to pause. Must then be called again, with what that handler has answered. */
  parse(output: string, answer?: boolean): unknown
  /** Prints code points that are no control characters. */
  print(codes: Uint32Array, start: number, end: number): void
  /** Returns how many code points it has written. */
  _utf8Decoder: { decode(bytes: Uint8Array, codes: Uint32Array): number }
  _curAttrData: CellWords
  _charsetService: { charset?: unknown }
  _coreService: { modes: { insertMode: boolean } }
  _optionsService: { rawOptions: { screenReaderMode: boolean } }
}

type Cell = [column: number, row: number]

interface Renderer {
  dimensions: { css: { cell: { width: number; height: number } } }
  renderRows(first: number, last: number): void
  handleBlur(): void
  /** Without a place, nothing is selected. */
  handleSelectionChanged(start: Cell | undefined, end: Cell | undefined, isColumn: boolean): void
  _selectionRenderModel: { clear(): void }
  _injectCss(colours: unknown): void
  _rowContainer: HTMLElement
  _rowFactory: {
    createRow(line: InnerLine, row: number, ...rest: unknown[]): HTMLElement[]
    /** Returns whether it has given the text another colour. */
    _applyMinimumContrast(element: HTMLElement, background: unknown, text: unknown, ...rest: unknown[]): boolean
  }
}

export interface InnerLine {
  length: number
  /** Three words for each cell: the character and its width, the foreground, and the background. */
  _data: Uint32Array
  getWidth(column: number): number
  isWrapped: boolean
  clone(): InnerLine
  getString(column: number): string
  addCodepointToCell: (this: InnerLine, column: number, codePoint: number, width: number) => void
  loadCell(column: number, cell: InnerCell): void
  setCell(column: number, cell: InnerCell): void
  resize(columns: number, fill: InnerCell): void
}

interface SearchEngine {
  _findInLine(term: string, position: SearchPosition, options?: ISearchOptions, isReverse?: boolean): unknown
}

export interface SearchPosition {
  startRow: number
  startCol: number
}

/** The two attribute words. */
interface CellWords {
  fg: number
  bg: number
}
export type InnerCell = IBufferCell & CellWords

/** The widget must have been opened. */
export function innerParts(terminal: Terminal) {
  const { _core: core } = terminal as Terminal & InnerTerminal
  const { _renderService, _viewport: viewport, _inputHandler: inputHandler, buffer } = core
  return {
    core,
    renderer: _renderService._renderer.value,
    isOffScreen: () => _renderService._isPaused,
    speech: core._accessibilityManager.value,
    links: core._oscLinkService,
    colourChanges: core._themeService._onChangeColors,
    viewport,
    selection: core._selectionService,
    inputHandler,
    firstLine: buffer.lines.get(0),
    /** Whether a program has set a scroll region. */
    hasMargins: () => core.buffer.scrollTop > 0 || core.buffer.scrollBottom < terminal.rows - 1,
  }
}

/** The add-on must have been loaded. */
export const searchEngine = (search: SearchAddon) => (search as SearchAddon & Inner['search'])._engine
