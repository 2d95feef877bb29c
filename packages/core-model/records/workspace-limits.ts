/** Checked only when saving, and not by the schema, so that a larger tab from another source can still be opened. */
export const MAX_PANES_PER_TAB = 16

const CWD_CONTROL_RE = /[\u0000-\u001f\u007f-\u009f]/

/** Windows would log in to the server that such a path names, with the person's own password. */
const NETWORK_SHARE_RE = /^[\\/]{2}/

/** A folder that is typed into a shell must not contain a backslash either. */
export function isSafeCwd(cwd: string, typed: boolean): boolean {
  const isSafeHere = typed ? !cwd.includes('\\') : !NETWORK_SHARE_RE.test(cwd)
  return isSafeHere && cwd.length >= 1 && cwd.length <= 4096 && !CWD_CONTROL_RE.test(cwd)
}
