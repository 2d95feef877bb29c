/** The brackets of a paste, and what a terminal reports of its cursor, focus, kind and colours. */
const NO_KEY = /\x1b(?:\[(?:20[01]~|[IO]|[?>]?[\d;]*\$?[Rcnty]|\?\d*u)|[\]P][^\x07\x1b]*(?:\x07|\x1b\\))/g

/** The part of a session's input that comes from the person, and not from the terminal. */
export function keysIn(input: string): string {
  return input.replace(NO_KEY, '')
}
