/**
 * Where a spreadsheet may find a formula. In many countries it separates cells by semicolons. Quotes then mean nothing
 * inside a cell, so that a line break begins a new one too.
 */
const FORMULA = /(?<=^|[;\n])(?='*[=+\-@\t\r])/g
const GUARDED = /(?<=^|[;\n])'(?='*[=+\-@\t\r])/g

/** Puts an apostrophe before everything that a spreadsheet would run as a formula. */
export const withoutFormulas = (text: string): string => text.replace(FORMULA, "'")

/** Encodes text as a CSV cell that no spreadsheet runs as a formula. `csvCellValue` reverses this. */
export function csvCell(value: string | null): string {
  const text = withoutFormulas(value ?? '')
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** Decodes a cell whose quotes were already removed. */
export const csvCellValue = (cell: string): string => cell.replace(GUARDED, '')
