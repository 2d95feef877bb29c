/*
 * Turns a theme file picked by the user into an editor draft. The file name selects one of two
 * parsers, and both give a theme with at least a foreground and a background or throw an
 * `INVALID_THEME` error. The result then gets a usable name and a new id, so an id in the file is
 * never taken over.
 */
import { THEME_COLOURS, toHex } from '#core-model/appearance/colours'
import { internalError, messageOf } from '#core-model/errors'
import { TerminalTheme } from '#core-model/settings/settings-records'
import { toUnit } from '../../../../theme/colour.ts'
import type { ColorField, ThemeDraft } from '../../../../theme/theme-colours.ts'
import { type Draft, MAX_TEXT_LENGTH, draftFrom } from './draft.ts'

/** A real theme has about 10 KB, and the file is parsed on the window's main thread. */
const MAX_FILE_BYTES = 1024 * 1024

/**
 * The position in `THEME_COLOURS` is the Ansi number, so reordering that list would change which
 * colour an entry sets.
 */
const FIELD_BY_NAME = new Map<string, ColorField>([
  ['Background Color', 'background'],
  ['Foreground Color', 'foreground'],
  ['Cursor Color', 'cursor'],
  ['Cursor Text Color', 'cursorAccent'],
  ['Selection Color', 'selectionBackground'],
  ['Selected Text Color', 'selectionForeground'],
  ...THEME_COLOURS.map((field, index) => [`Ansi ${index} Color`, field] as const),
])

/** Creates a theme with the colours of an ".itermcolors" or JSON file. */
export async function readThemeFile(file: File): Promise<Draft> {
  // Checked before `file.text()`, so an oversized file is never read into memory.
  if (file.size > MAX_FILE_BYTES) throw invalid('Theme file is larger than 1 MiB')
  const parse = /\.itermcolors$/i.test(file.name) ? parseItermColors : parseJsonTheme
  const theme = parse(await file.text())
  // Uses `||` so that empty text falls through too: a blank name in "a.json" gives "a", and a file
  // called just ".json" gives the fixed name.
  const name = theme.name?.trim() || file.name.replace(/\.(?:itermcolors|json)$/i, '') || 'Imported theme'
  // The cut can split a surrogate pair, for example an emoji at position 64; `toWellFormed`
  // replaces the leftover half.
  return draftFrom(theme, name.slice(0, MAX_TEXT_LENGTH).toWellFormed())
}

/** Scans the text once: a regular expression for a whole entry would search to the end for each unclosed tag. */
function parseItermColors(text: string): TerminalTheme {
  const colours: ThemeDraft = {}
  // The piece after the last `</dict>` cannot hold a complete entry, so it is dropped.
  for (const entry of text.split('</dict>').slice(0, -1)) {
    const head = /<key>([^<]*)<\/key>\s*<dict>/.exec(entry)
    const field = head && FIELD_BY_NAME.get(head[1]!)
    const colour = field && parseColorDict(entry.slice(head.index))
    // A later valid entry replaces an earlier one of the same name; an invalid one leaves it
    // alone.
    if (colour) colours[field] = colour
  }
  const { foreground, background } = colours
  if (!foreground || !background) throw invalid('Missing Background Color / Foreground Color in .itermcolors file')
  return { ...colours, foreground, background }
}

function parseColorDict(body: string): string | undefined {
  function channel(name: string): number {
    // A missing component becomes empty text, which parses to NaN, and one NaN channel discards
    // the whole colour.
    const [, text = ''] = new RegExp(`<key>${name} Component</key>\\s*<real>([^<]*)</real>`).exec(body) ?? []
    return Math.round(toUnit(parseFloat(text)) * 255)
  }
  const channels = [channel('Red'), channel('Green'), channel('Blue')] as const
  return channels.some(Number.isNaN) ? undefined : toHex(channels)
}

function parseJsonTheme(text: string): TerminalTheme {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (error) {
    throw invalid('Theme file is not valid JSON', { cause: messageOf(error) })
  }
  const { data, error } = TerminalTheme.safeParse(value)
  if (error) throw invalid('Theme JSON does not match the terminal theme schema', { issues: error.issues })
  return data
}

const invalid = (message: string, details?: Record<string, unknown>) => internalError('INVALID_THEME', message, details)
