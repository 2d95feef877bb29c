const CSI_REPORTS = [
  /[?>]?[\d;]*(?:[Rcnt]|\$y)/, // cursor, device, window and mode
  /[IO]/, // focus
  /<[\d;]+[Mm]/, // mouse
]
const REPORT = new RegExp(`^\x1b(?:\\[(?:${CSI_REPORTS.map(({ source }) => source).join('|')})$|[P\\]].)`, 's')

/** Whether the text is a report of the terminal widget, which emits those in the same way as typed text. */
export const isTerminalReport = (text: string): boolean => REPORT.test(text)

/** Excludes mouse reports, because only a person can cause them. */
export const isAutomaticReport = (text: string): boolean => isTerminalReport(text) && !text.startsWith('\x1b[<')

/** Parses the folder in an OSC 7 report, which is a file URL or a plain path. */
export function parseCwd(report: string): string {
  const path = /^file:\/\/[^/]*(\/.*)$/s.exec(report)?.[1] ?? report
  try {
    return decodeURIComponent(path)
  } catch {
    // Some shells do not escape percent signs.
    return path
  }
}
