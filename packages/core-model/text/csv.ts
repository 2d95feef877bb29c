/** A text as a cell of a CSV line, so that no spreadsheet runs it as a formula; `csvCellValue` undoes that. */
export function csvCell(value: string | null): string {
  const text = /^'*[=+\-@\t\r]/.test(value ?? '') ? `'${value}` : (value ?? '')
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** The text of a cell that was read, without its quotes. */
export function csvCellValue(cell: string): string {
  return /^'+[=+\-@\t\r]/.test(cell) ? cell.slice(1) : cell
}
