/**
 * Classifies a shell text as a danger, a warning or neither, and gives the reason in words. Two
 * patterns are tried on the whole text first. After that the text is split into single commands,
 * each is reduced to its real command name and arguments, and these are compared with known
 * destructive forms. Any danger outranks a warning, wherever it stands in the text.
 */
export type DestructiveResult = { level: 'danger' | 'warn'; reason: string } | { level: null; reason: null }

const FORK_BOMB = /:\s*\(\s*\)\s*\{\s*:\s*\|\s*:\s*&\s*\}\s*;\s*:/
/**
 * Needs a drive letter or number after the device type, so `/dev/sda` and `/dev/nvme0n1` match but
 * `/dev/null` does not.
 */
const ONTO_DISK = />\s*\/dev\/(?:(?:sd|hd|vd|xvd)[a-z]|(?:nvme|mmcblk|disk)\d)/
const SEPARATOR = /;|&&|\|\||\||&|\n/
const PREFIXES = ['sudo', 'doas', 'env', 'nohup', 'exec']
const ROOT_TARGETS = ['/', '/*', '/.', '/..']

/**
 * Detects commands and scripts that would probably destroy or stop a machine. This only looks for known words and
 * patterns, to help the person who reads the command. It is not a security check.
 */
export function detectDestructive(text: string): DestructiveResult {
  // Must run before the split, because the fork bomb itself contains `;`, `|` and `&` and would be
  // cut into pieces.
  if (FORK_BOMB.test(text)) return danger('Fork bomb')
  if (ONTO_DISK.test(text)) return danger('Redirects output onto a block device')
  const found = text.split(SEPARATOR).map(checkCommand)
  return (
    found.find(({ level }) => level === 'danger') ??
    found.find(({ level }) => level === 'warn') ?? { level: null, reason: null }
  )
}

function checkCommand(segment: string): DestructiveResult {
  // An empty segment, as in `;;`, has no words. The command is then an empty string, which matches
  // none of the checks.
  const [command = '', ...args] = commandWords(segment)
  // Drops the directory: `/usr/bin/rm` becomes `rm`. Without a slash, `lastIndexOf` gives -1 and
  // the slice starts at 0.
  const name = command.slice(command.lastIndexOf('/') + 1)
  const isOnRoot = args.some((arg) => ROOT_TARGETS.includes(arg))
  if (name === 'rm') {
    // Only words before `--` are options, while the target may stand on either side of it. So `rm
    // -rf -- /` is found and `rm -- -r /` is not.
    const end = args.indexOf('--')
    const options = end < 0 ? args : args.slice(0, end)
    if (options.includes('--no-preserve-root')) return danger('rm with --no-preserve-root')
    const isRecursive = options.some((option) => option === '--recursive' || /^-[a-z]*r[a-z]*$/i.test(option))
    if (isRecursive && isOnRoot) return danger('Recursive delete of the root filesystem')
  }
  if (/^mkfs(?:\.|$)/.test(name)) return danger('Formats a filesystem (mkfs)')
  if (name === 'dd' && args.some((arg) => arg.startsWith('of=/dev/')))
    return danger('Writes raw data to a device (dd of=/dev/…)')
  // Only a capital R counts here, unlike for `rm`: in `chmod`, `-r` takes away the read
  // permission.
  const isRecursive = args.some((arg) => arg === '--recursive' || /^-[A-Za-z]*R[A-Za-z]*$/.test(arg))
  if (name === 'chmod' && isRecursive && isOnRoot && args.includes('777'))
    return danger('Recursive chmod 777 on the root filesystem')
  if (['shutdown', 'reboot', 'poweroff', 'halt'].includes(name))
    return { level: 'warn', reason: `Stops or restarts the machine (${name})` }
  return { level: null, reason: null }
}

/** The words of a command, without prefixes that only run another command. */
function commandWords(segment: string): string[] {
  const words = segment
    .split(/\s+/)
    .filter((word) => word !== '')
    .map((word) => word.replace(/^['"]/, '').replace(/['"]$/, ''))
  let start = 0
  // Options are skipped only after a prefix. In `FOO=1 env -i /usr/bin/rm -R /.` the first three
  // words are skipped and the command starts at `/usr/bin/rm`.
  let afterPrefix = false
  for (; start < words.length; start++) {
    const word = words[start]!
    if (PREFIXES.includes(word)) afterPrefix = true
    else if (/^[A-Za-z_]\w*=/.test(word)) afterPrefix = false
    else if (!afterPrefix || !word.startsWith('-')) break
  }
  return words.slice(start)
}

function danger(reason: string): DestructiveResult {
  return { level: 'danger', reason }
}
