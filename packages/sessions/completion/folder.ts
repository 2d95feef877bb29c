import { isSafeCwd } from '#core-model/records/workspace-limits'
import { readCommandLine } from './lexer.ts'

const SHELLS = ['sh', 'bash', 'zsh', 'fish', 'dash', 'ash', 'ksh', 'mksh', 'csh', 'tcsh']

/**
 * Finds the terminal's shell: on Linux it has the same SSH server process as an ancestor as this script. In a `stat`
 * file, the name in parentheses is followed by the state, the parent, the process group, the session, the terminal and
 * the terminal's foreground process group.
 */
export const WORKING_FOLDER_SCRIPT = `fields() {
  read -r line 2>/dev/null < "/proc/$1/stat" && set -- \${line##*) } && parent=$2 terminal=$5 foreground=$6
}
server=$$
until case "$(cat "/proc/$server/comm")" in sshd*|dropbear*) true ;; *) false ;; esac; do
  fields "$server" && [ "$parent" -gt 1 ] || exit 0
  server=$parent
done
found=
for folder in /proc/[0-9]*; do
  fields "\${folder#/proc/}" && [ "$parent" = "$server" ] && [ "$terminal" != 0 ] || continue
  [ -z "$found" ] || exit 0
  found=$foreground
done
[ -n "$found" ] && cat "/proc/$found/comm" && readlink "/proc/$found/cwd"`

export interface ForegroundShell {
  /** Null while another program runs in the foreground: it may be in any folder. */
  folder: string | null
}

export function readForegroundShell(stdout: string): ForegroundShell | null {
  const [name = '', ...path] = stdout.replace(/\n$/, '').split('\n')
  const folder = path.join('\n')
  if (name === '') return null
  return { folder: SHELLS.includes(name) && isFullPath(folder) ? folder : null }
}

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
    return joinPath(path.isHome || path.value.startsWith('/') ? null : this.#folder, path.value)
  }
}

/** Resolves "." and "..". Null if the path depends on an unknown folder. */
export function joinPath(folder: string | null, path: string): string | null {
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
