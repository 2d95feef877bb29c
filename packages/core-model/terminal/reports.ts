const CSI_REPORTS = [
  /[?>]?[\d;]*(?:[Rcnt]|\$y)/, // cursor, device, window and mode
  /[IO]/, // focus
  /<[\d;]+[Mm]/, // mouse
]
const REPORT = new RegExp(`^\x1b(?:\\[(?:${CSI_REPORTS.map(({ source }) => source).join('|')})$|[P\\]].)`, 's')

/** The widget emits what it tells its program the same way as what the person types. */
export const isTerminalReport = (text: string): boolean => REPORT.test(text)

/** Not those of the mouse: a program cannot cause them, only a person can. */
export const isAutomaticReport = (text: string): boolean => isTerminalReport(text) && !text.startsWith('\x1b[<')

/** The folder of an OSC 7 report, which is a file address or a bare path. */
export function parseCwd(report: string): string {
  const path = /^file:\/\/[^/]*(\/.*)$/s.exec(report)?.[1] ?? report
  try {
    return decodeURIComponent(path)
  } catch {
    // Not every shell escapes a percent sign.
    return path
  }
}
