import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'

export type ShellKind = 'bash' | 'zsh'

const SHELL_QUERY = { command: 'printf %s "$SHELL"', timeoutMs: 5000, maxOutputBytes: 4096 }

/*
 * The OSC 133 marks of a shell that has read its script:
 *
 *   D;status  A   the prompt, and what is typed at it   C  E;command;token   what the command prints
 *
 * The command is base64. The token tells the shell's word from that of a file which somebody prints.
 * The scripts are typed: they hold no tab and no exclamation mark.
 */
const common = (token: string): string => String.raw`__velmarch_precmd() {
  local __velmarch_ec=$?
  printf '\033]133;D;%s\007\033]133;A\007' "$__velmarch_ec"
  return "$__velmarch_ec"
}
__velmarch_run() {
  printf '\033]133;C\007\033]133;E;%s;${token}\007' "$(printf '%s' "$1" | base64 | tr -d '\n')"
}
`

const ZSH_INTEGRATION_SCRIPT = `autoload -Uz add-zsh-hook
add-zsh-hook precmd __velmarch_precmd
add-zsh-hook preexec __velmarch_run
`

/*
 * Bash has only a trap before every simple command: also those of the prompt command, of a completion, of a bound key
 * and of each round of a loop. So it is armed as the last act of a prompt, and fires once. The whole line comes from
 * the shell's history, and one that the person keeps out of that stays out of ours. The trap's argument keeps `$_`.
 * A shell below this one may inherit the prompt command without the functions, and must not complain.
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
trap '__velmarch_preexec "$_"' DEBUG
`

/** What is typed into the shell. The screen is cleared when all of it has been echoed. */
export function buildInjectionSequence(shell: ShellKind, token: string): string {
  const script = common(token) + (shell === 'bash' ? BASH_INTEGRATION_SCRIPT : ZSH_INTEGRATION_SCRIPT)
  return ` source /dev/stdin <<'VELMARCH_EOF'; clear\n${script}VELMARCH_EOF\r`
}

/** Null for any other shell, and for a host that does not tell: its terminal works as well without the marks. */
export async function detectShell(pool: ConnectionPool, connection: PoolConnection): Promise<ShellKind | null> {
  const answer = await pool.exec(connection, SHELL_QUERY).catch(() => undefined)
  const name = answer?.stdout.trim().split('/').at(-1)
  return name === 'bash' || name === 'zsh' ? name : null
}
