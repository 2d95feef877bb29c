/*
 * Colours unified diffs line by line, with `nextDiffState` carrying from one line to the next
 * whether a leading plus or minus means a change.
 */
import type { RuleSet } from '../claims.ts'

const DIFF_HUNK = /^@@ -\d+(?:,\d+)? \+\d+(?:,\d+)? @@/
const DIFF_FILE = /^(?:diff --git a\/\S|(?:---|\+\+\+) (?:[ab]\/|\/dev\/null))/

/**
 * A line such as "diff --git a/x" ends the body, so the "--- a/x" below it counts as a file
 * header, not as removed.
 */
export const diff: RuleSet = (text, claims, { inDiff }) => {
  const header = DIFF_HUNK.exec(text)
  if (header) claims.add(0, header[0].length, 'hunk')
  else if (inDiff && text.startsWith('+')) claims.fill(0, text.length, 'added')
  else if (inDiff && text.startsWith('-')) claims.fill(0, text.length, 'removed')
  else if (!inDiff && DIFF_FILE.test(text)) claims.fill(0, text.length, 'strong')
}

export const isDiffHunkHeader = (text: string): boolean => DIFF_HUNK.test(text)
export const isDiffBody = (text: string): boolean => /^(?:[ +\\-]|$)/.test(text)

/** Whether the line after this one is inside a diff. */
export const nextDiffState = (inDiff: boolean, text: string): boolean =>
  isDiffHunkHeader(text) || (inDiff && isDiffBody(text))
