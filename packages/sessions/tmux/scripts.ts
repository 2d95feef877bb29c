import type { TmuxChange, TmuxOrigin } from '#contract/ipc/views/tmux'
import { shellWord } from '#core-model/text/shell-quoting'
import { isTmuxSessionName, tmuxLiteral, type TmuxNameKind, tmuxNameProblem } from '#core-model/hosts/tmux'

export const TMUX_ID_RE = /^[$@%]\d{1,9}$/
const ID_SIGNS: Record<TmuxNameKind, string> = { session: '$', window: '@', pane: '%' }
const TMUX_PREVIEW_LINES = 6
const TMUX_SEARCH_LINES = 200
const TMUX_SEARCH_PANES = 64

/** Commands run without a login shell, and often lack the folders that it adds to the PATH. */
export const PROGRAM_FOLDERS = '/usr/local/bin:/opt/homebrew/bin:/opt/local/bin:$HOME/.local/bin:$HOME/bin'
const PATH_LINE = `PATH="$PATH:${PROGRAM_FOLDERS}"; export PATH`
const NO_TMUX = 'command -v tmux >/dev/null 2>&1 || { echo "#absent"; exit 0; }'
/** They often have no UTF-8 locale either, and tmux then prints "_" for every tab and non-ASCII character. */
const TMUX = 'tmux -u'
const WITHOUT_BLANK_LINES = `sed -e '/^[[:space:]]*$/d'`

export const tmuxListScript = script(
  'echo "#installed"',
  `${TMUX} list-sessions -F '${fields('session_id session_name session_windows session_attached session_activity session_created')}' 2>/dev/null |`,
  'while IFS= read -r line; do',
  String.raw`  printf "S\t%s\n" "$line"`,
  '  id=${line%%\t*}',
  `  ${TMUX} capture-pane -p -t "$id" 2>/dev/null | ${WITHOUT_BLANK_LINES} | tail -n ${TMUX_PREVIEW_LINES} | sed -e 's/^/P\t/'`,
  'done',
  `${TMUX} list-windows -a -F 'W\t${fields('session_id window_id window_index window_active window_name')}' 2>/dev/null`,
  `${TMUX} list-panes -a -F 'Q\t${fields('window_id pane_id pane_index pane_active pane_current_command pane_title')}' 2>/dev/null`,
)

export const tmuxCaptureScript = script(
  `${TMUX} list-panes -a -F '#{pane_id}' 2>/dev/null | head -n ${TMUX_SEARCH_PANES} |`,
  'while IFS= read -r id; do',
  String.raw`  printf "C\t%s\n" "$id"`,
  `  ${TMUX} capture-pane -p -J -S -${TMUX_SEARCH_LINES} -t "$id" 2>/dev/null | ${WITHOUT_BLANK_LINES} -e 's/^/L\t/'`,
  'done',
)

export function tmuxProbeScript(name: string): string {
  return script(
    `if ${TMUX} has-session -t '=${attachable(name)}' 2>/dev/null; then echo "#exists"; else echo "#new"; fi`,
  )
}

/** The only command that is typed into the terminal. It creates the session if there is none. */
export function tmuxAttachCommand(name: string): string {
  return `tmux new-session -A -s ${attachable(name)}`
}

export function tmuxChangeScript(change: TmuxChange): string {
  const condition = 'session' in change ? `${isStillThere(change.session)} && ` : ''
  return script(`${condition}${TMUX} ${commandOf(change)} && echo "#done"`)
}

/** While the session lives, so does its tmux server, and that gives no id twice. */
function isStillThere({ id, created }: TmuxOrigin): string {
  checkId('session', id)
  const sessions = `${TMUX} list-sessions -F '#{session_id} #{session_created}' 2>/dev/null`
  return `${sessions} | grep -qxF '${id} ${Math.floor(created / 1000)}'`
}

function commandOf(change: TmuxChange): string {
  switch (change.op) {
    case 'new-session':
      return `new-session -d -s ${nameWord('session', change.name)}`
    case 'rename-session':
      return `rename-session ${target('session', change.id)} -- ${nameWord('session', change.name)}`
    case 'kill-session':
      return `kill-session ${target('session', change.id)}`
    case 'rename-window':
      return `rename-window ${target('window', change.id)} -- ${nameWord('window', change.name)}`
    case 'kill-window':
      return `kill-window ${target('window', change.id)}`
    case 'split-pane':
      return `split-window ${change.direction === 'horizontal' ? '-h' : '-v'} ${target('pane', change.id)}`
    case 'rename-pane':
      return `select-pane ${target('pane', change.id)} -T ${nameWord('pane', change.name)}`
    case 'kill-pane':
      return `kill-pane ${target('pane', change.id)}`
  }
}

function target(kind: TmuxNameKind, id: string): string {
  checkId(kind, id)
  return `-t '${id}'`
}

function checkId(kind: TmuxNameKind, id: string): void {
  if (!TMUX_ID_RE.test(id) || !id.startsWith(ID_SIGNS[kind]))
    throw new Error(`Not a tmux ${kind} id: ${JSON.stringify(id)}`)
}

/** tmux treats a semicolon at the end of a word as the end of the command. */
function nameWord(kind: TmuxNameKind, name: string): string {
  const problem = tmuxNameProblem(name, kind)
  if (problem) throw new Error(`Not a tmux name (${problem}): ${JSON.stringify(name)}`)
  return shellWord(tmuxLiteral(name).replace(/;$/, '\\;'))
}

function attachable(name: string): string {
  if (!isTmuxSessionName(name)) throw new Error(`Not a tmux session name: ${JSON.stringify(name)}`)
  return name
}

function fields(names: string): string {
  return names.replace(/\w+/g, '#{$&}').replaceAll(' ', '\t')
}

/** The first `echo` ends an unfinished line that a login script may have printed. */
function script(...lines: string[]): string {
  return `${['echo', PATH_LINE, NO_TMUX, ...lines].join('\n')}\n`
}
