import { posix } from 'node:path'
import type { RpcError } from '#rpc/errors'
import {
  changedError,
  type Changes,
  type Child,
  type Facts,
  fileError,
  type FileErrorKind,
  type FileSystem,
  type Found,
  hasKind,
  isUnchanged,
  type OpenFile,
  type Opening,
} from '../files/file-system.ts'
import { pathText } from '../files/names.ts'
import { orderedWrites } from '../files/ordered-writes.ts'
import { word } from '../files/script-word.ts'
import type { HostShell } from './host-shell.ts'

const KINDS: [reason: RegExp, kind: FileErrorKind, variant?: string][] = [
  [/No such file|nonexistent|Not a directory|levels of symbolic links/i, 'SFTP_NO_SUCH_FILE'],
  [/Permission denied|not permitted/i, 'SFTP_PERMISSION_DENIED'],
  [/not empty/i, 'SFTP_NOT_EMPTY'],
  [/exists|overwrite existing/i, 'SFTP_EXISTS'],
  [/No space left/i, 'SFTP_FAILURE', 'ENOSPC'],
  [/quota exceeded/i, 'SFTP_FAILURE', 'EDQUOT'],
  [/Read-only file system/i, 'SFTP_FAILURE', 'EROFS'],
  [/name too long/i, 'SFTP_FAILURE', 'ENAMETOOLONG'],
]

/** Minimal systems have no `stat`. The output of `ls` is read only up to the size: names cannot be parsed from it. */
const FACTS = `facts() { ls -ldn $2 "$1" || return; printf '\\0'; date -r "$1" +%s 2>/dev/null; printf '\\0'; }`
const LS_LINE = /^(.)(.{9})\S*\s+\d+\s+(\d+)\s+(\d+)\s+(\d+)/
const TYPE_BITS: Record<string, number> = { '-': 0o100000, d: 0o040000, l: 0o120000 }

const EVERY_NAME = './* ./.[!.]* ./..?*'
/** The slash marks the end of a name: no name can contain it. */
const STAT = `xargs -0 stat -c '%f %s %Y %u %g %n/'`
const STAT_LINE = /([0-9a-f]{1,8}) (\d{1,15}) (-?\d{1,12}) (\d{1,10}) (\d{1,10}) \.\/([^/]+)\/\n/g

/** A way to list the current folder. */
interface Listing {
  script: string
  parse: (output: Buffer) => Child[]
}

/** With GNU or BusyBox tools: one program for thousands of entries. */
const BY_STAT: Listing = {
  script: `printf '%s\\0' ${EVERY_NAME} | ${STAT}`,
  parse: (output) =>
    Array.from(pathText(output).matchAll(STAT_LINE), ([, mode = '', size, seconds, uid, gid, name = '']) => {
      const mtime = 1000 * Math.max(0, Number(seconds))
      return {
        name,
        facts: { size: Number(size), mode: Number.parseInt(mode, 16), mtime, uid: Number(uid), gid: Number(gid) },
      }
    }),
}

/** Works everywhere, but starts two programs for each entry. */
const BY_LS: Listing = {
  script: `${FACTS}; for f in ${EVERY_NAME}; do facts "$f" && printf '%s\\0' "$f"; done`,
  parse(output) {
    const fields = fieldsOf(output)
    return Array.from({ length: Math.floor(fields.length / 3) }, (_, index) => {
      const entry = fields.slice(3 * index, 3 * index + 3)
      return { name: posix.basename(entry[2]!), facts: factsOf(entry) }
    })
  },
}

/**
 * The files of a host without an SFTP server, through standard Unix commands. Slow: each operation starts a program.
 */
export class ShellFiles implements FileSystem {
  readonly paths = posix
  readonly chunkBytes = 1024 * 1024
  readonly leastChunkBytes = 256 * 1024
  readonly home: string
  readonly #shell: HostShell
  readonly #listing: Listing

  static async open(shell: HostShell): Promise<ShellFiles> {
    const home = lineOf(await shell.run('pwd'))
    const sample = await shell.run(`{ cd / && printf '%s\\0' ./. | ${STAT}; } 2>/dev/null; true`)
    return new ShellFiles(shell, home, BY_STAT.parse(sample).length === 1 ? BY_STAT : BY_LS)
  }

  private constructor(shell: HostShell, home: string, listing: Listing) {
    this.#shell = shell
    this.#listing = listing
    this.home = home
  }

  async stat(path: string): Promise<Facts> {
    // Some versions of `ls` show a broken link as the link itself.
    const script = `${FACTS}; [ -L ${arg(path)} ] && [ ! -e ${arg(path)} ] && echo No such file >&2 && exit 1; facts ${arg(path)} -L`
    return factsOf(fieldsOf(await this.#run(path, script)))
  }

  async lstat(path: string): Promise<Facts> {
    return factsOf(fieldsOf(await this.#run(path, `${FACTS}; facts ${arg(path)}`)))
  }

  async list(path: string, take: (batch: Child[]) => void): Promise<void> {
    const enter = `ls ${arg(path)}/ >/dev/null && cd -P ${arg(path)} || exit`
    const { script, parse } = this.#listing
    // A pattern without matches fails as if it were a file name, and so does a file that has just been deleted.
    const children = parse(await this.#run(path, `${enter}; { ${script}; } 2>/dev/null; true`))
    take(children.filter(({ name }) => !/^\.{0,2}$/.test(name)))
  }

  async realpath(path: string): Promise<string> {
    return lineOf(await this.#run(path, `ls -ld ${arg(path)} >/dev/null && readlink -f ${arg(path)}`))
  }

  async readlink(path: string): Promise<string> {
    return lineOf(await this.#run(path, `ls -ld ${arg(path)} >/dev/null && readlink ${arg(path)}`))
  }

  async symlink(targetPath: string, linkPath: string): Promise<void> {
    await this.#run(linkPath, `${refuseExisting(linkPath)}; ln -s -- ${word(targetPath)} ${arg(linkPath)}`)
  }

  async mkdir(path: string, mode = 0o777): Promise<void> {
    await this.#run(path, `${maskFor(mode)}; mkdir ${arg(path)}`)
  }

  async openFound({ path, facts }: Found, access: 'read' | 'write'): Promise<OpenFile> {
    if (!isUnchanged(facts, await this.lstat(path))) throw changedError(path)
    return this.open(path, access === 'read' ? 'read' : 'append')
  }

  /** Writes always append, which is enough for uploads. */
  async open(path: string, opening: Opening, mode = 0o666): Promise<OpenFile> {
    const file = arg(path)
    const start = { read: '<', create: '>', replace: '>', append: '>>' }[opening]
    await this.#run(
      path,
      `${opening === 'create' ? `${refuseExisting(path)}; set -C; ` : ''}${maskFor(mode)}; true ${start} ${file}`,
    )
    return {
      read: (position, length) => {
        // A pipe hides the failure of its first command, which would then look like the end of the file.
        const piece = `{ tail -c +${position + 1} 2>&4 | head -c ${length} >&3; } 4>&1`
        return this.#run(path, `exec 3>&1 < ${file}; e=$(${piece}) && [ -z "$e" ] || { echo "$e" >&2; exit 1; }`)
      },
      write: orderedWrites((_position, pieces) => this.#run(path, `cat >> ${file}`, Buffer.concat(pieces))),
      stat: () => this.stat(path),
      change: (changes) => this.change(path, changes),
      close: async () => {},
    }
  }

  async rmdir(path: string): Promise<void> {
    await this.#run(path, `rmdir ${arg(path)}`)
  }

  async unlink(path: string): Promise<void> {
    await this.#run(path, `ls -ld ${arg(path)} >/dev/null && rm -f ${arg(path)}`)
  }

  async rename(from: string, to: string): Promise<void> {
    await this.#move(from, to, `${refuseExisting(to)}; mv ${arg(from)} ${arg(to)}`)
  }

  async replace(from: string, to: string): Promise<void> {
    // `mv` would move the file into an existing folder, also behind a link.
    const clear = `if [ -d ${arg(to)} ]; then [ -h ${arg(to)} ] || { echo File exists >&2; exit 1; }; rm -f ${arg(to)}; fi`
    await this.#move(from, to, `${clear}; mv -f ${arg(from)} ${arg(to)}`)
  }

  async #move(from: string, to: string, script: string): Promise<void> {
    try {
      await this.#run(from, script)
    } catch (error) {
      throw hasKind(error, 'SFTP_EXISTS') ? fileError('SFTP_EXISTS', to) : error
    }
  }

  async change(path: string, { size, uid, gid, mode, mtime }: Changes): Promise<void> {
    const cut = size === undefined ? 'true' : `dd if=/dev/null of=${arg(path)} bs=1 seek=${size}`
    const setOwner = uid === undefined || gid === undefined ? 'true' : `chown ${uid}:${gid} ${arg(path)}`
    // With fewer digits, chmod would keep a folder's special bits.
    const setMode = mode === undefined ? 'true' : `chmod ${mode.toString(8).padStart(5, '0')} ${arg(path)}`
    const [date, time] = mtime === undefined ? [] : new Date(mtime).toISOString().replace(/[-:]/g, '').split(/[T.]/)
    // Minimal systems cannot set a date.
    const setTime = time ? `; TZ=UTC0 touch -t ${date}${time.slice(0, 4)}.${time.slice(4)} ${arg(path)} 2>&1; true` : ''
    await this.#run(path, `${cut} && ${setOwner} && ${setMode} || exit${setTime}`)
  }

  changeItself(path: string, changes: Changes): Promise<void> {
    return this.change(path, changes)
  }

  sha256(path: string, size: number, signal: AbortSignal): Promise<string | undefined> {
    return this.#shell.sha256(path, size, signal)
  }

  async overwrite(): Promise<boolean> {
    return false
  }

  async isAlike(part: string, path: string): Promise<boolean> {
    return (await this.#shell.isAlike(part, path)) ?? true
  }

  async #run(path: string, script: string, stdin?: Buffer): Promise<Buffer> {
    try {
      return await this.#shell.run(script, stdin)
    } catch (error) {
      if (!hasKind(error, 'SFTP_FAILURE')) throw error
      throw errorBy((error as Error).message, path)
    }
  }
}

/** The error that a command has printed. */
export function errorBy(output: string, path: string): RpcError {
  // The reason comes last, after the file name.
  const reason = output.split(': ').at(-1)!
  const [, kind = 'SFTP_FAILURE', variant] = KINDS.find(([pattern]) => pattern.test(reason)) ?? []
  return fileError(kind, path, (kind === 'SFTP_FAILURE' && reason) || undefined, variant)
}

/** Quotes a path so that it is never read as an option. */
function arg(path: string): string {
  return word(path === '' || path.startsWith('/') ? path : `./${path}`)
}

function refuseExisting(path: string): string {
  return `ls -ld ${arg(path)} >/dev/null 2>&1 && echo File exists >&2 && exit 1`
}

function maskFor(mode: number): string {
  return `umask "$(printf %o $(($(umask) | ${~mode & 0o777})))"`
}

function lineOf(output: Buffer): string {
  return pathText(output).replace(/\n$/, '')
}

function fieldsOf(output: Buffer): string[] {
  return pathText(output).split('\0')
}

function factsOf([line = '', seconds]: string[]): Facts {
  const [, type = '', letters = '', ...numbers] = LS_LINE.exec(line) ?? []
  const [uid = 0, gid = 0, size = 0] = numbers.map((digits) => Math.min(Number(digits), Number.MAX_SAFE_INTEGER))
  let mode = TYPE_BITS[type] ?? 0
  for (const [index, letter] of Array.from(letters).entries()) {
    if (/[a-z]/.test(letter)) mode |= 0o400 >> index
    if (/[st]/i.test(letter)) mode |= 0o4000 >> Math.floor(index / 3)
  }
  return { size, mode, mtime: 1000 * Number(/^\d{1,12}$/m.exec(seconds ?? '')?.[0] ?? 0), uid, gid }
}
