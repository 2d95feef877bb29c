import { hasUnsafeChars } from '../text/unsafe-text.ts'

/** The longest session name that the application attaches to. */
export const TMUX_SESSION_NAME_MAX = 64
/** The longest name that a person can give to a session, window or pane, in code points. */
const TMUX_NAME_MAX = 128
const TMUX_SESSION_FALLBACK = 'velmarch'
export const TMUX_SESSION_NAME_RE = /^[A-Za-z0-9_-]{1,64}$/

export type TmuxNameKind = 'session' | 'window' | 'pane'
export type TmuxNameProblem = 'empty' | 'control' | 'tooLong' | 'sessionChars'

export function isTmuxSessionName(value: string): boolean {
  return TMUX_SESSION_NAME_RE.test(value)
}

/** The name of the tmux session for a host with this label. */
export function tmuxSessionNameFor(label: string): string {
  const name = label
    .normalize('NFKD')
    .replace(/[^A-Za-z0-9_]+/g, '-')
    .replace(/^-/, '')
    .slice(0, TMUX_SESSION_NAME_MAX)
    .replace(/-$/, '')
  return name || TMUX_SESSION_FALLBACK
}

export function tmuxNameProblem(name: string, kind: TmuxNameKind): TmuxNameProblem | null {
  if (name.trim() === '') return 'empty'
  if (hasUnsafeChars(name)) return 'control'
  if (Array.from(name).length > TMUX_NAME_MAX) return 'tooLong'
  return kind === 'session' && /[:.]/.test(name) ? 'sessionChars' : null
}

/** Escapes a name so that tmux does not expand it as a format. */
export function tmuxLiteral(name: string): string {
  return name.replaceAll('#', '##')
}
