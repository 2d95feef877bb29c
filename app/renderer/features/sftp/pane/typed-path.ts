/*
 * Checks a typed path and turns it into one that can be listed, and splits a path into the steps
 * that lead to it. `expandHome` expects a draft in which `pathProblem` has found nothing, since it
 * returns a relative path unchanged.
 */
import { separatorOf } from '../../../workspace/files/paths.ts'

export type PathProblem = 'empty' | 'invalid' | 'relative'

const WINDOWS_ABSOLUTE = /^(?:[a-z]:(?:[/\\]|$)|\\\\)/i
/**
 * The separator or end is required, so `~ann` is no home path and counts as relative.
 */
const HOME_PREFIX = /^~(?:[/\\]|$)/

export function pathProblem(draft: string): PathProblem | null {
  const path = draft.trim()
  if (path === '') return 'empty'
  if (/[\u0000-\u001f]/.test(path)) return 'invalid'
  return path.startsWith('/') || HOME_PREFIX.test(path) || WINDOWS_ABSOLUTE.test(path) ? null : 'relative'
}

export function expandHome(draft: string, home: string): string {
  const path = draft.trim()
  if (WINDOWS_ABSOLUTE.test(path)) return path.replaceAll('/', '\\')
  if (home === '' || !HOME_PREFIX.test(path)) return path
  if (path === '~') return home
  const rest = path.slice(2)
  // Separators at the end of the home folder are cut off first, so `~/etc` with the home `/` gives
  // `/etc`, not `//etc`.
  return WINDOWS_ABSOLUTE.test(home)
    ? `${home.replace(/[/\\]+$/, '')}\\${rest.replaceAll('/', '\\')}`
    : `${home.replace(/\/+$/, '')}/${rest}`
}

/** All folders from the root to the path itself. */
export function breadcrumbs(path: string): string[] {
  if (path === '') return []
  const separator = separatorOf(path)
  const names = path.split(separator).filter(Boolean)
  // In a network path, the share is the first part that can be listed.
  const isShare = separator === '\\' && path.startsWith('\\\\')
  // `\\nas\share\a` gives the drive `\\nas\share` and leaves `a`, while `C:\Users` gives `C:`.
  const drive = isShare ? `\\\\${names.splice(0, 2).join('\\')}` : separator === '\\' ? (names.shift() ?? '') : ''
  const root = drive + separator
  return [root, ...names.map((_, at) => root + names.slice(0, at + 1).join(separator))]
}

export const rootOf = (roots: readonly string[], path: string): string | undefined =>
  roots.find((root) => path.toLowerCase().startsWith(root.toLowerCase()))
