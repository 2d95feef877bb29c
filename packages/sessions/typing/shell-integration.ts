import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import { askForReader } from './shell-question.ts'

export type ShellKind = 'bash' | 'zsh'

const SHELL_QUERY = { command: 'printf %s "$SHELL"', timeoutMs: 5000, maxOutputBytes: 4096 }

/** The folder for a file URL, in which a percent sign begins an escaped character. */
const ESCAPED_FOLDER = '${PWD//\\%/%25}'

/*
 * The OSC 133 marks that a shell prints once it has read its script:
 *
 *   D;status  A   the prompt, and what is typed at it   C  E;command;token   what the command prints
 *
 * The command is encoded in base64. The token distinguishes these marks from those in a file that somebody prints. The
 * scripts are typed into the shell, so they must not contain tabs or exclamation marks. They end with `readyMark`, which
 * is for the application only.
 */
const common = (token: string): string => String.raw`__velmarch_precmd() {
  local __velmarch_ec=$?
  printf '\033]133;D;%s\007\033]7;file://%s\007\033]133;A\007' "$__velmarch_ec" "${ESCAPED_FOLDER}"
  return "$__velmarch_ec"
}
__velmarch_ready() {
  printf '\033]133;V;%s;${token}\007' "$(printf %s "$1" | tr -dc '\n' | wc -c | tr -d ' ')"
}
__velmarch_run() {
  printf '\033]133;C\007\033]133;E;%s;${token}\007' "$(printf '%s' "$1" | base64 | tr -d '\n')"
}
`

const ZSH_RESTORE_SPACE = `[ -z "\${__velmarch_space-}" ] || options[histignorespace]=$__velmarch_space`

/*
 * Zsh keeps a line out of its history only if an option says so before the line is entered, and forgets it only with the
 * next one. So there is a second, empty line, and the mark follows that.
 */
const ZSH_INTEGRATION_SCRIPT = `${ZSH_RESTORE_SPACE}
__velmarch_space=
__velmarch_turn() {
  if [ -n "\${__velmarch_space+x}" ]; then unset __velmarch_space; return; fi
  __velmarch_ready "\${(%%)PS1}"
  add-zsh-hook -d precmd __velmarch_turn
  unfunction __velmarch_turn __velmarch_ready
}
autoload -Uz add-zsh-hook
add-zsh-hook precmd __velmarch_turn
add-zsh-hook precmd __velmarch_precmd
add-zsh-hook preexec __velmarch_run
`
/**
 * Sets that option without a command: Zsh assigns a parameter when it expands one in the line that is being edited. One of
 * the two keys does that, depending on the keymap.
 */
const ZSH_IGNORE_SPACE = ['\x18*', '\t']
  .map((key) => `\${__velmarch_space:=\${options[histignorespace]}}\${options[histignorespace]::=on}${key}\x15`)
  .join('')

/** Removes the line that runs this from the history, in which an option may have left it out. */
const BASH_FORGET = `read -r __velmarch_last _ <<< "$(HISTTIMEFORMAT= builtin history 1 | grep __velmarch_last)"
builtin history -d "\${__velmarch_last%\\*}" 2>/dev/null`

/*
 * Bash only has a trap before every simple command, which also runs for those of PROMPT_COMMAND, of completions, of
 * bound keys and of each round of a loop. So the trap is armed as the last step of a prompt, and reports only once. The
 * whole line is read from the shell's history, so a line that the person keeps out of that is not recorded either. The
 * trap's argument preserves `$_`. A nested shell may inherit PROMPT_COMMAND without the functions, and must not print
 * errors.
 */
const BASH_INTEGRATION_SCRIPT = `__velmarch_arm() {
  __velmarch_last=$(HISTTIMEFORMAT= builtin history 1)
  __velmarch_armed=1
}
__velmarch_preexec() {
  [ -n "\${__velmarch_armed-}" ] && [ -z "\${COMP_LINE-}\${READLINE_POINT-}" ] || return 0
  __velmarch_armed=
  local line="$(HISTTIMEFORMAT= builtin history 1)"
  case "$line:$BASH_COMMAND" in
    "$__velmarch_last":__velmarch_precmd*) ;;
    :*) __velmarch_run "$BASH_COMMAND" ;;
    "$__velmarch_last":*) __velmarch_run '' ;;
    *) __velmarch_run "\${line#*[0-9][* ] }" ;;
  esac
}
case "\${PROMPT_COMMAND-}" in
  *__velmarch_precmd*) ;;
  *) PROMPT_COMMAND=$'__velmarch_precmd 2>/dev/null\\n'"\${PROMPT_COMMAND-}"
    case "$(declare -p PROMPT_COMMAND)" in
      'declare -a'*) PROMPT_COMMAND+=(__velmarch_arm) ;;
      *) PROMPT_COMMAND+=$'\\n__velmarch_arm 2>/dev/null' ;;
    esac ;;
esac
${BASH_FORGET}
__velmarch_ready "$(printf %s "\${PS1@P}" 2>/dev/null)"
unset -f __velmarch_ready
trap '__velmarch_preexec "$_"' DEBUG
`

/** The keys that run the script. They are one line, so that the shell's history has no more than that to forget. */
export function integrationKeys(shell: ShellKind, token: string): string {
  const script = common(token) + (shell === 'bash' ? BASH_INTEGRATION_SCRIPT : ZSH_INTEGRATION_SCRIPT)
  const quoted = script.replace(/[\\']/g, '\\$&').replaceAll('\n', '\\n')
  const line = ` eval $'${quoted}'\r`
  return shell === 'bash' ? line : `${ZSH_IGNORE_SPACE}${line} \r`
}

/** The keys that run a command that the history forgets. It prints `readyMark` before its output. */
export function forgottenKeys(shell: ShellKind, token: string, command: string): string {
  const mark = String.raw`printf '\033]133;V;0;${token}\007'`
  if (shell === 'zsh') return `${ZSH_IGNORE_SPACE} ${ZSH_RESTORE_SPACE}; unset __velmarch_space; ${mark}; ${command}\r`
  return ` ${BASH_FORGET.replace('\n', '; ')}; unset __velmarch_last; ${mark}; ${command}\r`
}

/** Printed before the first prompt with marks. Counts the line breaks in that prompt. */
export const readyMark = (token: string): RegExp => new RegExp(`\x1b\\]133;V;(\\d+);${token}\x07`)

/** Null for any other shell, or if the host does not answer. Its terminal works without marks too. */
export async function detectShell(pool: ConnectionPool, connection: PoolConnection): Promise<ShellKind | null> {
  // The account's shell may have started another one.
  const reader = await askForReader(pool, connection)
  const answer = reader ? undefined : await pool.exec(connection, SHELL_QUERY).catch(() => undefined)
  const name = reader?.program ?? answer?.stdout.trim().split('/').at(-1)
  return name === 'bash' || name === 'zsh' ? name : null
}
