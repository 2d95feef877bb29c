/** At 0 the controls are words, at 1 icons, and at 2 the tools are in the tab menu. */
export type Density = 0 | 1 | 2

// In rem. The width of the tabs is estimated from the length of their titles, so that no text has to be laid out.
const TAB_COMFORT_REM = 10
const TAB_MIN_REM = 6
const TAB_CHROME_REM = 3.5
export const CHAR_REM = 0.5
export const GAP_REM = 0.25
/** The width of everything but the tabs at the first two levels, for a terminal: with each tool, and the longest words. */
const STRIP_FIXED_REM = [26, 20] as const
/** The width of everything but the tabs and the workspace controls, for any other pane. */
const STRIP_BARE_REM = 4.5

export function tabsWantRem(titles: readonly string[]): number {
  const want = ({ length }: string) =>
    Math.min(TAB_COMFORT_REM, Math.max(TAB_MIN_REM, TAB_CHROME_REM + length * CHAR_REM))
  return titles.reduce((sum, title) => sum + want(title) + GAP_REM, -GAP_REM)
}

/** The lowest level that leaves enough room for the tabs. The width is 0 until it has been measured. */
export function stripDensity(
  widthRem: number,
  titles: readonly string[],
  hasTools: boolean,
  controlsRem: number,
): Density {
  if (widthRem === 0 || titles.length === 0) return 0
  const spare = widthRem - tabsWantRem(titles)
  if (!hasTools) return spare >= STRIP_BARE_REM + controlsRem ? 0 : 2
  return ([0, 1] as const).find((level) => spare >= STRIP_FIXED_REM[level]) ?? 2
}
