import type { TerminalOptions } from '../terminal/controller.ts'
import { VELMARCH_DARK } from '../themes.ts'

export const DEFAULT_TERMINAL_OPTIONS: TerminalOptions = {
  theme: VELMARCH_DARK,
  fontFamily: "'JetBrains Mono', monospace",
  fontSize: 14,
  lineHeight: 1.2,
  scrollback: 10_000,
  cursorStyle: 'block',
  cursorBlink: true,
  minimumContrastRatio: 3,
  backspace: 'del',
  ligatures: false,
}
