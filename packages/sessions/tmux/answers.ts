/*
 * Turns the output of the tmux scripts into typed values. Lines that begin with # are markers of
 * the outcome; the others begin with a one-letter tag and a tab, and the tag decides how the
 * remaining fields are read. Windows and panes with a malformed id are skipped, while a probe
 * without an answer throws. Names and pane text lose unsafe characters here.
 */
import type { TmuxListing, TmuxPane } from '#contract/ipc/views/tmux'
import { cutText } from '#core-model/text/cut-text'
import { withoutUnsafeChars } from '#core-model/text/unsafe-text'
import { TMUX_ID_RE } from './scripts.ts'

const PREVIEW_LINE_MAX = 200
const MAX_HITS = 200

export type TmuxProbe = 'absent' | 'exists' | 'new'

export interface TmuxHit {
  paneId: string
  line: string
}

/**
 * Whether the script printed this marker. Text from tmux cannot look like one, because it always follows a letter and a
 * tab.
 */
export function hasMarker(stdout: string, marker: string): boolean {
  return linesOf(stdout).includes(`#${marker}`)
}

export function parseTmuxProbe(stdout: string): TmuxProbe {
  const answer = (['absent', 'exists', 'new'] as const).find((marker) => hasMarker(stdout, marker))
  if (!answer) throw new Error('tmux check gave no answer')
  return answer
}

/**
 * Relies on the order in the script: P lines belong to the last S line before them, and W lines
 * must come before the Q lines whose panes they collect.
 */
export function parseTmuxList(stdout: string): TmuxListing {
  const sessions: TmuxListing['sessions'] = []
  // A window can belong to several sessions, and its panes are then listed for each.
  const panesByWindow = new Map<string, TmuxPane[]>()
  for (const line of linesOf(stdout)) {
    const [tag, ...fields] = line.split('\t')
    if (tag === 'S') {
      const [id, name, windows, attached, activity, created] = fields
      if (!id || name === undefined) continue
      // tmux reports times in seconds, and the listing holds milliseconds: 1700000000 becomes
      // 1700000000000.
      sessions.push({
        id,
        name: cleanName(name),
        windows: count(windows),
        attached: count(attached),
        activity: count(activity) * 1000,
        created: count(created) * 1000,
        preview: [],
        windowList: [],
      })
    } else if (tag === 'P') {
      sessions.at(-1)?.preview.push(cutText(cleanLine(fields), PREVIEW_LINE_MAX))
    } else if (tag === 'W' || tag === 'Q') {
      const [parentId = '', id = '', index, active, ...rest] = fields
      if (!TMUX_ID_RE.test(id)) continue
      const item = { id, index: count(index), active: active === '1' }
      if (tag === 'W') {
        // Sessions that share a window get the same array, so panes pushed later appear under each
        // of them.
        const panes = panesByWindow.get(id) ?? []
        panesByWindow.set(id, panes)
        const session = sessions.find((other) => other.id === parentId)
        session?.windowList.push({ ...item, name: cleanName(rest.join(' ')), panes })
      } else {
        const panes = panesByWindow.get(parentId)
        const [command = '', ...title] = rest
        // A pane already listed for one session is not added again for the next. Without a W line
        // for its window there is no array, and the pane is dropped.
        if (panes?.every((pane) => pane.id !== id))
          panes.push({ ...item, command: cleanName(command), title: cleanName(title.join(' ')) })
      }
    }
  }
  return { installed: hasMarker(stdout, 'installed'), sessions }
}

/** The lines of each pane, by pane id. */
export function parseTmuxCapture(stdout: string): Map<string, string[]> {
  const captures = new Map<string, string[]>()
  let pane: string[] = []
  for (const line of linesOf(stdout)) {
    const [tag, ...fields] = line.split('\t')
    if (tag === 'L') pane.push(cleanLine(fields))
    if (tag !== 'C') continue
    // Starts a new array even if the id is invalid, so that the lines after it do not end up with
    // the previous pane.
    pane = []
    const id = fields.join('\t')
    if (TMUX_ID_RE.test(id)) captures.set(id, pane)
  }
  return captures
}

export function searchTmuxCapture(captures: Map<string, string[]>, query: string): TmuxHit[] {
  const wanted = query.trim().toLowerCase()
  if (wanted === '') return []
  // The iterators are lazy, so the search stops at 200 hits. Whole lines are searched before they
  // are cut, so a shown line may lack the match.
  return captures
    .entries()
    .flatMap(([paneId, lines]) => lines.map((line) => ({ paneId, line })))
    .filter(({ line }) => line.toLowerCase().includes(wanted))
    .take(MAX_HITS)
    .map(({ paneId, line }) => ({ paneId, line: cutText(line, PREVIEW_LINE_MAX) }))
    .toArray()
}

function linesOf(stdout: string): string[] {
  return stdout.split(/\r?\n/)
}

/**
 * Reads at most 12 leading digits: "3x" gives 3, and a missing or non-numeric field gives 0
 * instead of NaN.
 */
function count(field = ''): number {
  return Number(/^\d{1,12}/.exec(field)?.[0] ?? 0)
}

function cleanName(name: string): string {
  return cutText(withoutUnsafeChars(name).trim(), PREVIEW_LINE_MAX)
}

function cleanLine(betweenTabs: string[]): string {
  return withoutUnsafeChars(betweenTabs.join('  ')).trimEnd()
}
