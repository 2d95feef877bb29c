const MAIN_SCREEN = '\x1b[?1049l'
/** A soft reset, plus turning off mouse reports, which that leaves on. */
const PLAIN_MODES = '\x1b[!p\x1b[?1000;1006l'

/**
 * Prepares a terminal for the next shell, after one that ended with its connection: starts a new line, and resets the
 * modes that its programs left on. Keeps the text.
 */
export function beforeNextShell({
  isFullScreen,
  isLineStarted = true,
}: {
  isFullScreen: boolean
  isLineStarted?: boolean
}) {
  return (isFullScreen ? MAIN_SCREEN : isLineStarted ? '\r\n' : '') + PLAIN_MODES
}
