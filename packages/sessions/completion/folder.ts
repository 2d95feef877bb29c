import { isSafeCwd } from '#core-model/records/workspace-limits'
import { readCommandLine } from './lexer.ts'
import type { Probe } from './probes.ts'

const SHELLS = 'sh|bash|zsh|fish|dash|ash|ksh|mksh|csh|tcsh'

/**
 * Finds the program that reads the terminal's input. A local shell has a process id; one behind an SSH server has the
 * same server process as an ancestor as this script. In a `stat` file, the name in parentheses is followed by the state,
 * the parent, the process group, the session, the terminal and the terminal's foreground process group.
 *
 * Prints whether that is a shell of the same account in the same file system, and its folder. Sessions may share a
 * connection, and this script cannot tell their terminals apart: then it answers only if all of them show such a shell.
 */
const scriptFor = (shellPid: number | undefined): string => `place() {
  readlink "/proc/$1/root" && readlink "/proc/$1/ns/mnt"
}
here=$(place $$) || exit 1
is_own() {
  case "$(cat "/proc/$1/comm")" in ${SHELLS}) [ -O "/proc/$1" ] && [ "$(place "$1")" = "$here" ] ;; *) false ;; esac
}
${findForeground(shellPid)}
others=0
for found; do is_own "$found" || others=$((others + 1)); done
case "$#:$others" in
  0:*) exit 1 ;;
  1:0) echo own && readlink "/proc/$1/cwd" ;;
  1:*) echo other ;;
  *:0) echo own ;;
  *) exit 1 ;;
esac`

/** Sets the script's arguments to the process groups that read the terminals. */
export const findForeground = (shellPid: number | undefined): string => `fields() {
  read -r line 2>/dev/null < "/proc/$1/stat" && set -- \${line##*) } && parent=$2 terminal=$5 foreground=$6
}
${shellPid === undefined ? FIND_REMOTE_SHELLS : `fields ${shellPid} && set -- "$foreground"`}`

const FIND_REMOTE_SHELLS = `server=$$
until case "$(cat "/proc/$server/comm")" in sshd*|dropbear*) true ;; *) false ;; esac; do
  fields "$server" && [ "$parent" -gt 1 ] || exit 1
  server=$parent
done
set --
for folder in /proc/[0-9]*; do
  fields "\${folder#/proc/}" && [ "$parent" = "$server" ] && [ "$terminal" != 0 ] && set -- "$@" "$foreground"
done`

/**
 * Prints the names of the programs that read the terminals, one a line, and an empty line for an interactive shell. One
 * that runs a script has the script among its arguments.
 */
export const foregroundPrograms = (shellPid: number | undefined): string => `${findForeground(shellPid)}
[ $# -gt 0 ] || exit 1
for found; do
  name=$(cat "/proc/$found/comm") || exit 1
  case "$name" in ${SHELLS})
    [ "$(tr '\\0' '\\n' < "/proc/$found/cmdline" | sed 1d | grep -c -e '^[^-]' -e '^-c')" != 0 ] || name= ;;
  esac
  echo "$name"
done`

/** What reads the terminal's input. */
export interface Foreground {
  /** Whether lookups ask the machine and the account of that shell. */
  isOwnShell: boolean
  /** Null if unknown. */
  folder: string | null
}

/** `shellPid` is given for local shells. */
export const foregroundProbe = (shellPid: number | undefined): Probe<Foreground> => ({
  key: 'foreground',
  script: scriptFor(shellPid),
  read(stdout) {
    const [owner, ...path] = stdout.replace(/\n$/, '').split('\n')
    const folder = path.join('\n')
    return { isOwnShell: owner === 'own', folder: isFullPath(folder) ? folder : null }
  },
  // The person may type ahead while a command runs.
  isPassing: ({ isOwnShell }) => !isOwnShell,
})

/** Tracks the working folder of a shell by the lines that it runs. Null means unknown. */
export class FolderTracker {
  #folder: string | null
  #previous: string | null = null

  constructor(start: string) {
    this.#folder = start
  }

  get folder(): string | null {
    return this.#folder
  }

  /** Null for a line that could not be read completely. */
  noteRan(line: string | null): void {
    if (line !== null && !/\b(?:cd|pushd|popd)\b/.test(line)) return
    const next = line === null ? null : this.#target(line)
    this.#previous = this.#folder
    this.#folder = next
  }

  #target(line: string): string | null {
    const { words, last, isRedirected } = readCommandLine(line)
    const [command, path, ...more] = last.value === '' ? words : [...words, last]
    // With anything before or around it, the `cd` may not have run.
    const isPlain = command?.value === 'cd' && command.start === line.search(/\S/) && !isRedirected && more.length === 0
    if (!isPlain || path?.isExpanded) return null
    if (!path) return '~'
    if (path.value === '-') return this.#previous
    return resolvePath(path.isHome || path.value.startsWith('/') ? null : this.#folder, path.value)
  }
}

/** Resolves "." and "..". Null if the path depends on an unknown folder. */
export function resolvePath(folder: string | null, path: string): string | null {
  const isFull = path.startsWith('/') || /^~(?:\/|$)/.test(path)
  if (!isFull && folder === null) return null
  const parts: string[] = []
  for (const part of (isFull ? path : `${folder}/${path}`).split('/')) {
    if (part === '..') {
      // Only the host knows what is above the home folder.
      if (parts.at(-1) === '~') return null
      if (parts.length > 1) parts.pop()
    } else if (part !== '.' && (part !== '' || parts.length === 0)) parts.push(part)
  }
  return parts.join('/') || '/'
}

const isFullPath = (path: string): boolean => path.startsWith('/') && isSafeCwd(path, false)
