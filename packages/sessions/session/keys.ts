export const CTRL_C = '\x03'
export const ERASE_LINE = '\x15'

/** The markers around a paste, and the terminal's reports of its cursor, focus, type and colours, and of the mouse. */
const NO_KEY =
  /\x1b(?:\[(?:M[^]{3}|<[\d;]+[Mm]|20[01]~|[IO]|[?>]?[\d;]*\$?[Rcnty]|\?\d*u)|[\]P][^\x07\x1b]*(?:\x07|\x1b\\))/g

/** The part of a session's input that the person typed, without the terminal's reports. */
export function keysIn(input: string): string {
  return input.replace(NO_KEY, '')
}
