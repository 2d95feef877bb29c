/** The markers around a paste, and the terminal's automatic reports of its cursor, focus, type and colours. */
const NO_KEY = /\x1b(?:\[(?:20[01]~|[IO]|[?>]?[\d;]*\$?[Rcnty]|\?\d*u)|[\]P][^\x07\x1b]*(?:\x07|\x1b\\))/g

/** The part of a session's input that the person typed, without the terminal's automatic reports. */
export function keysIn(input: string): string {
  return input.replace(NO_KEY, '')
}
