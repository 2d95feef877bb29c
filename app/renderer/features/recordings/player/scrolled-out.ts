/**
 * Sequences that affect later output: modes, margins, tabs, character sets and colours. The cursor position is lost.
 */
const SETTINGS =
  /\x1b(?:\[(?:\??[\d;]*[hl]|[\d;]*r|!p|\d* q|\d*g)|[()*+][\w<>]|[cHn~o}|=>78]|\](?:4|1[0-2]|104|11[0-2])\b[^\x07\x1b]*(?:\x07|\x1b\\))|[\x0e\x0f]/g
const COLOURS = /\x1b\[[\d;:]*m/g
/** Sequences that restore the colours saved with the cursor. */
const COLOURS_RESTORED = /\x1b(?:8|\[u|\[\?1049l)/
const COLOUR_RESETS = ['\x1b[m', '\x1b[0m', '\x1bc', '\x1b[!p']

/**
 * A line that can neither move the cursor up nor leave the screen: text, colours, erasing to the right, titles,
 * harmless modes.
 */
const PLAIN_LINE =
  /^(?:[^\x00-\x06\x0b-\x1f\x7f-\x9f]|\r|\x1b(?:\[[\d;:]*m|\[\d*K|\[\?(?:1|12|25|1004|2004)[hl]|\(B|[=>]|\][^\x07\x1b]*(?:\x07|\x1b\\)))*$/

/** With margins or on the alternate screen, lines do not scroll into the scrollback. */
const MARGINS = /\x1b\[[\d;]*r/g
const ALTERNATE_SCREEN = /\x1b\[\?(?:[\d;]*;)?(?:47|1047|1049)(?:;[\d;]*)?[hl]/g

/**
 * Lines are checked from the end, and only this far, because a full-screen program may have written all of the output.
 */
const SEARCHED_LENGTH = 8_388_608
/** The pattern for a line needs memory for each character, and fails at eight million. */
const MAX_LINE_LENGTH = 100_000

/**
 * Shortens output without changing the terminal's state after it: leaves out text that later lines push out of the
 * scrollback. The terminal must be on its normal screen and without margins. `lineCount` is the number of lines that
 * push everything out.
 */
export function withoutScrolledOut(output: string, lineCount: number): string {
  const cut = startOfPlainLines(output, lineCount)
  if (cut === 0) return output
  const before = output.slice(0, cut)
  if (isLeftOn(before.match(MARGINS), '\x1b[r') || before.match(ALTERNATE_SCREEN)?.at(-1)?.endsWith('h')) return output
  const coloured = before.slice(Math.max(0, ...COLOUR_RESETS.map((reset) => before.lastIndexOf(reset))))
  if (COLOURS_RESTORED.test(coloured)) return output
  return [...(before.match(SETTINGS) ?? []), ...(coloured.match(COLOURS) ?? []), output.slice(cut)].join('')
}

const isLeftOn = (sequences: readonly string[] | null, off: string): boolean => (sequences?.at(-1) ?? off) !== off

/** The last position that is followed by this many plain lines; 0 if there is none. */
function startOfPlainLines(output: string, lineCount: number): number {
  let found = 0
  let end = output.lastIndexOf('\n')
  while (end > 0 && output.length - end < SEARCHED_LENGTH) {
    const start = output.lastIndexOf('\n', end - 1) + 1
    const isShort = end - start <= MAX_LINE_LENGTH
    const isPlain = isShort && output.charAt(end - 1) === '\r' && PLAIN_LINE.test(output.slice(start, end))
    found = isPlain ? found + 1 : 0
    if (found === lineCount) return start
    end = start - 1
  }
  return 0
}
