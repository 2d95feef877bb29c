/**
 * Finds the first problem with a new file name, checking its form before asking whether it is
 * taken.
 */
export type NameProblem = 'empty' | 'dot' | 'slash' | 'exists'

/** Expects a trimmed name. */
export function nameProblem(name: string, isTaken: (name: string) => boolean): NameProblem | null {
  if (name === '') return 'empty'
  if (name === '.' || name === '..') return 'dot'
  // A null character is reported as 'slash' too, so callers need no separate message for it.
  if (name.includes('/') || name.includes('\0')) return 'slash'
  return isTaken(name) ? 'exists' : null
}
