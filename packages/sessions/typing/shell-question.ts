import { findForeground } from '../completion/folder.ts'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import { bannerHint } from '../probes/os-probes.ts'

/**
 * Asks whether a shell reads a command line in the connection's only terminal. Nothing is typed for that, since whatever
 * else reads there would take it. A login script may ask something in a line that looks like a prompt: Bash and fish read
 * only command lines without translating the Enter key, and other shells keep the script open while they run it.
 */
const SCRIPT = String.raw`${findForeground(undefined)}
[ $# = 1 ] && [ -O "/proc/$1" ] && shell=$(cat "/proc/$1/comm") || exit 1
runs_script() {
  for file in "/proc/$1/fd"/*; do
    case $(readlink "$file") in *.zwc) ;; *) [ -f "$file" ] && return 0 ;; esac
  done
  false
}
case $shell in
  bash|fish) case $(stty -a < "/proc/$1/fd/0") in *-icrnl*) reads=yes ;; *) reads=no ;; esac ;;
  sh|zsh|dash|ash|busybox|ksh*|mksh|csh|tcsh) if runs_script "$1"; then reads=no; else reads=yes; fi ;;
  *) reads=no ;;
esac
echo "reader=$shell $reads"`

/**
 * Tells a program that reads a secret from one that passes the keys on to another machine: `ssh` and the like take the
 * Enter key as it is, and so do the editors of shells, but zsh exchanges it with a line feed. All terminals of the account
 * count, since `tmux`, `script` and the like pass the keys on to another one of the same machine.
 */
const SECRET_SCRIPT = String.raw`for terminal in /dev/pts/[0-9]*; do
  [ -O "$terminal" ] && modes=$(stty -a < "$terminal") || continue
  case " "$(echo $modes)" " in *" -icrnl "*|*" inlcr "*|*" echo "*) echo secret=no ;; *) echo secret=yes ;; esac
done`

const LIMITS = { timeoutMs: 5000, maxOutputBytes: 4096 }

interface Reader {
  program: string
  /** It is a shell that reads a command line. */
  isAtPrompt: boolean
}

/** What reads in the terminal. Undefined if the host cannot tell. */
export async function askForReader(pool: ConnectionPool, connection: PoolConnection): Promise<Reader | undefined> {
  const [, program, reads] = /^reader=(.*) (yes|no)$/m.exec(await answerTo(SCRIPT, pool, connection)) ?? []
  return program === undefined ? undefined : { program, isAtPrompt: reads === 'yes' }
}

/** Whether a program on the host reads a secret in one of the account's terminals. Undefined if the host cannot tell. */
export async function readsSecret(pool: ConnectionPool, connection: PoolConnection): Promise<boolean | undefined> {
  const answer = await answerTo(SECRET_SCRIPT, pool, connection)
  return answer.includes('secret=') ? answer.includes('secret=yes') : undefined
}

/** Empty if the host does not answer. */
async function answerTo(script: string, pool: ConnectionPool, connection: PoolConnection): Promise<string> {
  if (bannerHint(connection.result.serverVersion).probe !== 'posix') return ''
  const answer = await pool.exec(connection, { command: 'sh', stdin: script, ...LIMITS }).catch(() => undefined)
  return answer?.stdout ?? ''
}
