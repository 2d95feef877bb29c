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
 * Enter key as it is, and so do the editors of shells, but zsh exchanges it with a line feed.
 */
const SECRET_SCRIPT = String.raw`${findForeground(undefined)}
[ -n "$shells" ] || exit 1
reads=no
for shell in $shells; do
  modes=$(stty -a < "/proc/$shell/fd/0") || exit 1
  case " "$(echo $modes)" " in *" -icrnl "*|*" inlcr "*|*" echo "*) ;; *) reads=yes ;; esac
done
echo "secret=$reads"`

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

/** Whether a program on the host reads a secret in one of the connection's terminals. Undefined if the host cannot tell. */
export async function readsSecret(pool: ConnectionPool, connection: PoolConnection): Promise<boolean | undefined> {
  const [, reads] = /^secret=(yes|no)$/m.exec(await answerTo(SECRET_SCRIPT, pool, connection)) ?? []
  return reads === undefined ? undefined : reads === 'yes'
}

/** Empty if the host does not answer. */
async function answerTo(script: string, pool: ConnectionPool, connection: PoolConnection): Promise<string> {
  if (bannerHint(connection.result.serverVersion).probe !== 'posix') return ''
  const answer = await pool.exec(connection, { command: 'sh', stdin: script, ...LIMITS }).catch(() => undefined)
  return answer?.stdout ?? ''
}
