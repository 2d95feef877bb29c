import type { IBufferCell, Terminal } from '@xterm/xterm'

/** The widget offers no way to draw less, or otherwise. These are its inner names, hence its exact version. */
interface Inner {
  _core: {
    _renderService: { _renderer: { value: Renderer } }
    _viewport: { _sync(top?: number): void }
  }
}

interface Renderer {
  dimensions: { css: { cell: { width: number; height: number } } }
  renderRows(first: number, last: number): void
  handleBlur(): void
  _rowContainer: HTMLElement
  _rowFactory: { createRow(line: Line, row: number, ...rest: unknown[]): HTMLElement[] }
}

interface Line {
  length: number
  clone(): Line
  loadCell(column: number, cell: InnerCell): void
  setCell(column: number, cell: InnerCell): void
}

/** With its two attribute words. */
export type InnerCell = IBufferCell & { fg: number; bg: number }

/** Of a widget that has been opened. */
export function innerParts(terminal: Terminal) {
  const { _renderService, _viewport: viewport } = (terminal as Terminal & Inner)._core
  return { renderer: _renderService._renderer.value, viewport }
}
