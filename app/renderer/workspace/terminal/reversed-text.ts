import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

/** For its contrast, the widget compares the foreground of reversed text with itself, and would turn the text grey. */
export function keepReversedText(terminal: Terminal): void {
  const { core, renderer } = innerParts(terminal)
  const factory = renderer._rowFactory
  const adjust = factory._applyMinimumContrast.bind(factory)
  factory._applyMinimumContrast = (element, background, text, ...rest) => {
    const { foreground } = core._themeService.colors
    return !(background === foreground && text === foreground) && adjust(element, background, text, ...rest)
  }
}
