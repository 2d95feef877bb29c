import { shellWord } from '#core-model/text/shell-quoting'
import { PROGRAM_FOLDERS } from '../tmux/scripts.ts'
import { PAGE_NAME } from './analysis.ts'
import type { Suggestion } from './items.ts'
import { type ManualPage, readManualPage } from './manual.ts'

/**
 * A lookup on the host. Typed text is only inserted into its script as a single quoted word, at a place where it cannot
 * be an option. It must end with 0 if it has an answer, even an empty one: any other result is asked for again.
 */
export interface Probe<Answer> {
  /** Identifies the lookup: equal keys share one answer. */
  key: string
  script: string
  /** Parses the output. Null if there is no answer. `isCut` means that the end is missing. */
  read(this: void, stdout: string, isCut: boolean): Answer | null
  maxBytes?: number
  /** Whether the answer stays valid for the whole session. Others are dropped after each command. */
  isLasting?: boolean
  /** Whether this answer may be another one in a moment, without a further command. */
  isPassing?(this: void, answer: Answer): boolean
}

/** Marks the start of the answer: shell startup files may print something before it. */
export const ANSWER_MARK = '__VL_OK__'
const LARGE_ANSWER_BYTES = 256 * 1024
const MAX_COMMANDS = 20_000

/** Up to the name of an alias, unless the line is a comment. */
const ALIAS = String.raw`\([^#]*[[:space:];&|{]\)\{0,1\}alias[[:space:]]\{1,\}\(--[[:space:]]\{1,\}\)\{0,1\}`
const DEFINED_NAME = String.raw`\([[:alnum:]][[:alnum:]_.+-]*\)`

/** "set -o vi", "set editing-mode vi", "bindkey -v", a plugin of zsh, and fish's own. */
const VI_KEYS = '^[^#]*(set +-o +vi|editing-mode +vi|bindkey +-v|vi-mode|fish_vi_key_bindings)'

/**
 * The programs, and the aliases and functions in the startup files of the login shell. These are only read: to ask an
 * interactive shell would run them.
 */
export const commandsProbe: Probe<string[]> = {
  key: 'commands',
  script: `PATH="$PATH:${PROGRAM_FOLDERS}:/usr/local/sbin:/usr/sbin:/sbin"
case \${SHELL##*/} in
  bash) set -- ~/.bashrc ~/.bash_aliases ~/.bash_functions ~/.bash_profile ~/.profile ~/.aliases ;;
  zsh) set -- ~/.zshenv ~/.zprofile ~/.zshrc ~/.zsh_aliases ~/.aliases ;;
  fish) set -- ~/.config/fish/config.fish ~/.config/fish/conf.d/* ~/.config/fish/functions/* ;;
  *) set -- ~/.profile ~/.shrc ~/.ashrc ~/.kshrc ~/.mkshrc ~/.aliases ;;
esac
for file; do
  if [ -f "$file" ] && [ -r "$file" ]; then
    sed -n -e 's/^${ALIAS}${DEFINED_NAME}[=[:space:]].*/\\3/p' \\
      -e 's/^[[:space:]]*function[[:space:]]\\{1,\\}${DEFINED_NAME}.*/\\1/p' \\
      -e 's/^[[:space:]]*${DEFINED_NAME}[[:space:]]*().*/\\1/p' "$file"
  fi
done
IFS=:
for folder in $PATH; do
  for file in "$folder"/*; do
    if [ -f "$file" ] && [ -x "$file" ]; then printf '%s\\n' "\${file##*/}"; fi
  done
done`,
  read: (stdout) => [...new Set(linesOf(stdout))].slice(0, MAX_COMMANDS).sort(),
  maxBytes: LARGE_ANSWER_BYTES,
  isLasting: true,
}

/** Whether the startup files of the login shell choose vi's keys. */
export const viKeysProbe: Probe<boolean> = {
  key: 'vi keys',
  script: `case \${SHELL##*/} in
  bash) set -- /etc/inputrc ~/.inputrc ~/.bashrc ~/.bash_profile ~/.profile ;;
  zsh) set -- ~/.zshenv ~/.zprofile ~/.zshrc ;;
  fish) set -- ~/.config/fish/config.fish ~/.config/fish/conf.d/* ~/.config/fish/fish_variables ;;
  *) set -- ~/.profile ~/.shrc ~/.ashrc ~/.kshrc ~/.mkshrc ;;
esac
cat "$@" | grep -qE '${VI_KEYS}' && echo yes
true`,
  read: (stdout) => stdout.trim() === 'yes',
  isLasting: true,
}

/** Reads the first of these manual pages that the host has. */
export function manualProbe(pages: readonly string[]): Probe<ManualPage> {
  if (!pages.every((page) => PAGE_NAME.test(page))) throw new Error('Not the name of a manual page')
  return {
    key: `manual ${pages[0]}`,
    // Without hyphenation and justified text, sentences can be joined again.
    script: `LC_ALL=C MANWIDTH=200 MANPAGER=cat MANOPT='--nh --nj'
export LC_ALL MANWIDTH MANPAGER MANOPT
${pages.map((page) => `man -- ${shellWord(page)}`).join(' || ')}`,
    read: readManualPage,
    maxBytes: LARGE_ANSWER_BYTES,
    isLasting: true,
  }
}

export interface FolderEntry extends Suggestion {
  isFolder: boolean
}

export interface FolderListing {
  entries: FolderEntry[]
  isCut: boolean
}

/**
 * With a `prefix`, lists only names that begin with it, for folders that are too large for one answer. Without a locale,
 * the `ls` of small systems would replace characters by "?".
 */
export function folderProbe(path: string, prefix = ''): Probe<FolderListing> {
  const folder = pathWord(path.endsWith('/') ? path : `${path}/`)
  return {
    key: `folder ${path}\n${prefix}`,
    script: `for file in ${prefix === '' ? `${folder}* ${folder}.*` : `${folder}${shellWord(prefix)}*`}; do
  name=\${file##*/}
  case $name in
    .|..|*'
'*) ;;
    *)
      if [ -d "$file" ]; then printf '%s/\\n' "$name"
      elif [ -e "$file" ] || [ -h "$file" ]; then printf '%s\\n' "$name"; fi ;;
  esac
done`,
    read: (stdout, isCut) => ({ entries: linesOf(stdout).map(readEntry), isCut }),
  }
}

const readEntry = (name: string): FolderEntry =>
  name.endsWith('/') ? { name: name.slice(0, -1), isFolder: true } : { name, isFolder: false }

export function branchProbe(folder: string): Probe<string[]> {
  return {
    key: `branch ${folder}`,
    script: `git -C ${pathWord(folder)} for-each-ref --format='%(refname:short)' refs/heads refs/remotes refs/tags`,
    read: (stdout) => linesOf(stdout).sort(),
  }
}

export const serviceProbe: Probe<Suggestion[]> = {
  key: 'service',
  script: `systemctl list-units --all --type=service --plain --full --no-legend --no-pager
echo
systemctl list-unit-files --type=service --full --no-legend --no-pager`,
  read(stdout) {
    const [units = '', files = ''] = stdout.split('\n\n')
    const services = new Map<string, string>()
    for (const file of linesOf(files)) services.set(file.trim().split(/\s+/)[0]!, '')
    for (const unit of linesOf(units)) {
      const [name = '', , , , ...description] = unit.trim().split(/\s+/)
      services.set(name, description.join(' '))
    }
    return [...services].map(([name, description]) => ({ name, description })).sort(byName)
  },
}

const CONTAINER_PROGRAMS = ['docker', 'podman'] as const
type ContainerProgram = (typeof CONTAINER_PROGRAMS)[number]
export const containerProgram = (program: string): ContainerProgram =>
  CONTAINER_PROGRAMS.find((known) => known === program) ?? 'docker'

export const containerProbe = (program: ContainerProgram): Probe<Suggestion[]> => ({
  key: `container ${program}`,
  script: `${program} ps -a --format '{{.Names}}\t{{.Image}}'`,
  read: (stdout) =>
    linesOf(stdout)
      .map((line) => line.split('\t'))
      .map(([name = '', description]) => ({ name, description }))
      .sort(byName),
})

export const imageProbe = (program: ContainerProgram): Probe<string[]> => ({
  key: `image ${program}`,
  script: `${program} images --format '{{.Repository}}:{{.Tag}}'`,
  read: (stdout) =>
    linesOf(stdout)
      .filter((image) => !image.includes('<none>'))
      .sort(),
})

const namesIn = (key: string, file: string): Probe<string[]> => ({
  key,
  script: `cut -d: -f1 ${file}`,
  read: (stdout) => linesOf(stdout).sort(),
})
export const userProbe = namesIn('user', '/etc/passwd')
export const groupProbe = namesIn('group', '/etc/group')

/** Prints only the names, never a value or a line of one. */
export const variableProbe: Probe<string[]> = {
  key: 'variable',
  script: `awk 'BEGIN { for (name in ENVIRON) print name }'`,
  read: (stdout) =>
    linesOf(stdout)
      .filter((name) => /^[A-Za-z_]\w*$/.test(name))
      .sort(),
  isLasting: true,
}

/** `path` is absolute, or begins with the home folder's "~". */
function pathWord(path: string): string {
  const home = /^~(?=\/|$)/.exec(path)
  if (!home && !path.startsWith('/')) throw new Error('Not a full path')
  return home ? `"$HOME"${path.length > 1 ? shellWord(path.slice(1)) : ''}` : shellWord(path)
}

const linesOf = (text: string): string[] => text.split('\n').filter((line) => line !== '')

const byName = (a: Suggestion, b: Suggestion): number => (a.name < b.name ? -1 : 1)
