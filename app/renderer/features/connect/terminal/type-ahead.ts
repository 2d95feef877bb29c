/**
 * Input typed into a pane whose session is still connecting. Null if a key was lost: the rest is not what the person
 * meant, and none of it may run.
 */
export type TypeAhead = string | null

/** In UTF-16 units. */
const TYPE_AHEAD_MAX = 256

/** Backspace, with either of its codes. */
const ERASE = /^[\x7f\b]$/

export function keepTypeAhead(kept: TypeAhead, input: string): TypeAhead {
  if (kept === null) return null
  // A shell would already run the line before this one. V8 finds no emoji with `[^\r]$`.
  if (ERASE.test(input)) return kept.replace(/(?!\r).$/su, '')
  // Enter comes alone, except in a text that was held for this terminal.
  const isPlain = !/[^\P{Cc}\r]/u.test(input)
  return isPlain && kept.length + input.length <= TYPE_AHEAD_MAX ? kept + input : null
}
