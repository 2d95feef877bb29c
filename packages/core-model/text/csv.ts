/** Encodes text as a CSV cell that no spreadsheet runs as a formula. `csvCellValue` reverses this. */
export function csvCell(value: string | null): string {
  const text = /^'*[=+\-@\t\r]/.test(value ?? '') ? `'${value}` : (value ?? '')
  return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/** Decodes a cell whose quotes were already removed. */
export function csvCellValue(cell: string): string {
  return /^'+[=+\-@\t\r]/.test(cell) ? cell.slice(1) : cell
}
