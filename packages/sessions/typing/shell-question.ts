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

const LIMITS = { timeoutMs: 5000, maxOutputBytes: 4096 }

interface Reader {
  program: string
  /** It is a shell that reads a command line. */
  isAtPrompt: boolean
}

/** What reads in the terminal. Undefined if the host cannot tell. */
export async function askForReader(pool: ConnectionPool, connection: PoolConnection): Promise<Reader | undefined> {
  if (bannerHint(connection.result.serverVersion).probe !== 'posix') return undefined
  const answer = await pool.exec(connection, { command: 'sh', stdin: SCRIPT, ...LIMITS }).catch(() => undefined)
  const [, program, reads] = /^reader=(.*) (yes|no)$/m.exec(answer?.stdout ?? '') ?? []
  return program === undefined ? undefined : { program, isAtPrompt: reads === 'yes' }
}
