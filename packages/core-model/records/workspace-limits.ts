/** Checked only when saving, and not by the schema, so that a larger tab from another source can still be opened. */
export const MAX_PANES_PER_TAB = 16

const CWD_CONTROL_RE = /[\u0000-\u001f\u007f-\u009f]/

/** A folder that is typed into a shell must not contain a backslash either. */
export function isSafeCwd(cwd: string, typed: boolean): boolean {
  return cwd.length >= 1 && cwd.length <= 4096 && !CWD_CONTROL_RE.test(cwd) && !(typed && cwd.includes('\\'))
}
