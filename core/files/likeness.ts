import { word } from './script-word.ts'

// What can hang on a file beyond its owner, group and mode is told neither by SFTP nor by Node.js, but by the programs
// of nearly every Linux system. Where they are missing, nothing is known.

/** `tar` marks attributes, access lists and labels beside the mode. It does not read a file for an archive in /dev/null. */
const MARKS = `tar --no-recursion --xattrs --xattrs-include='*' --acls --selinux -cvvf /dev/null -- "$@" | cut -c1-11`

/**
 * The sources and targets of all mounts, also in containers: those show the old file for as long as they run, whatever
 * takes its place here. Processes with the same first mount share all of them.
 */
const MOUNTS = `seen=' '; for m in /proc/[0-9]*/mountinfo; do read -r id rest < "$m" || continue
case "$seen" in *" $id "*) ;; *) seen="$seen$id "; cut -d ' ' -f 4-6 "$m" ;; esac; done`

/** A script that tells, for each new file and the one that it is to replace, what `readLikeness` needs. */
export function likenessScript(files: readonly [part: string, path: string][]): string {
  // The folder separates the answers, since a missing file has none. The attributes of a file that this account cannot
  // read are hidden.
  const names = files.map(([part, path]) => `${word(path)} ${word(part)} /`)
  return `{ set -- ${names.join(' ')}; mounts=$(printf %b "$(${MOUNTS})")
for f; do case "$mounts" in *"/\${f##*/} "*) printf m ;; *) [ -r "$f" ] && printf - || printf r ;; esac; done
echo; echo @; ${MARKS}; echo @; stat -c '%A %h %C' -- "$@"; true; } 2>/dev/null`
}

/**
 * Whether nothing hangs on either file, but for a label that both have. What the system has no program for counts as
 * nothing. Undefined if not even the links could be counted.
 */
export function readLikeness(output: string, count: number): (boolean | undefined)[] {
  const [flags = '', ...lists] = output.split('@\n')
  const [marks = [], links = []] = lists.map((list) => list.split(/^d.*\n/m))
  return Array.from({ length: count }, (_, index) => {
    const [flag = '-', mark, link] = [flags[3 * index], marks[index], links[index]]
    if (flag !== '-' || (mark && !/^(?:-.{9}[ .]\n){2}$/.test(mark))) return false
    return link ? /^\S+ 1 (.*)\n\S+ 1 \1\n$/.test(link) : undefined
  })
}
