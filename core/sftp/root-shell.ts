import { RpcError } from '#rpc/errors'
import { orAbort } from '../abort.ts'
import type { Facts, FolderCommands } from '../files/file-system.ts'
import { pathText } from '../files/names.ts'
import { word } from '../files/script-word.ts'
import { runCommand } from '../ssh/exec.ts'
import type { Channel, Client } from '../ssh/ssh2.ts'
import type { CommandProgram } from './server-programs.ts'
import { errorBy } from './shell-files.ts'

/** If sudo asks for anything but the password, such as a code, it waits for ever. */
const START_MS = 20_000
const UNSUITABLE = 97

/**
 * Changes whole folders with root's rights. SFTP would look up the path of each entry anew: whoever owns a folder on it
 * could replace that with a link, and have root delete or give away what is elsewhere.
 */
export class RootShell implements FolderCommands {
  readonly #client: Client
  readonly #shell: CommandProgram
  readonly #closed: AbortSignal
  readonly #topOfSftp: () => Promise<Facts>
  /** Tried only once, also because some systems lock an account after a few refusals by sudo. */
  #isUsable = true

  /** `topOfSftp` returns the facts of "/". */
  constructor(client: Client, shell: CommandProgram, closed: AbortSignal, topOfSftp: () => Promise<Facts>) {
    this.#client = client
    this.#shell = shell
    this.#closed = closed
    this.#topOfSftp = topOfSftp
  }

  readonly remove: FolderCommands['remove'] = (path, signal, onRemoved) => {
    // Ends at the first failure, whose path comes last. Others may delete something there meanwhile, which `find`
    // reports in any case.
    const remove = `-ignore_readdir_race -depth \\( -delete -printf . -o -fprintf /dev/stderr '\\0%p' -quit \\)`
    return this.#find(path, `${word(path)} ${remove} || [ ! -e ${word(path)} ]`, signal, onRemoved)
  }

  readonly changeOwner: FolderCommands['changeOwner'] = (path, { uid = '', gid }, signal) => {
    const owner = gid === undefined ? uid : `${uid}:${gid}`
    return this.#find(path, `-H ${word(path)} -mindepth 1 ! -type l -execdir chown -h ${owner} {} + -printf .`, signal)
  }

  /** `expression` prints one byte for each entry. */
  async #find(
    path: string,
    expression: string,
    signal: AbortSignal,
    onEntry: (count: number) => void = () => {},
  ): Promise<number | undefined> {
    // A login script may lead the shell to another folder than the SFTP server.
    if (!this.#isUsable || !path.startsWith('/')) return undefined
    const top = await this.#topOfSftp().catch(() => undefined)
    if (!top) return undefined
    const stop = AbortSignal.any([this.#closed, signal])
    const untilReady = async (channel: Channel): Promise<void> => {
      try {
        await orAbort(this.#shell.untilReady(channel), AbortSignal.timeout(START_MS))
      } catch (error) {
        this.#isUsable = stop.aborted
        throw error
      }
    }
    let count = 0
    const command = {
      command: this.#shell.program.command,
      untilReady,
      stdin: Buffer.from(findScript(top, expression)),
      keepEnd: true,
    }
    const ended = await runCommand(this.#client, command, stop, (channel) =>
      channel.on('data', (bytes: Buffer) => onEntry((count += bytes.length))),
    ).catch(() => undefined)
    stop.throwIfAborted()
    const isSuitable = ended?.exitCode !== UNSUITABLE
    this.#isUsable &&= isSuitable
    if (!ended || !isSuitable) return undefined
    if (ended.exitCode === null) throw new RpcError('CONNECTION_LOST', 'The command on the host was cut off')
    if (ended.exitCode === 0) return count
    const [complaint = '', failed = path] = pathText(ended.stderr).split('\0')
    throw errorBy(complaint.trim(), failed)
  }
}

/**
 * GNU's `find` stays in the folder that it has entered, whatever is put in its place; others look each path up anew.
 * With `stdbuf`, its output arrives at once, and a closed channel ends it at the next entry.
 *
 * Some SFTP servers show other folders than a shell does, and the same path must not lead to another one.
 */
function findScript({ size, mtime }: Facts, expression: string): string {
  return [
    'export LC_ALL=C PATH=/usr/sbin:/usr/bin:/sbin:/bin',
    'isGnu() { stdbuf -o0 find --version | grep -q GNU; }',
    `isSame() { [ "$(stat -c '%s %Y' /)" = '${size} ${Math.floor(mtime / 1000)}' ]; }`,
    `{ isGnu && isSame; } >/dev/null 2>&1 || exit ${UNSUITABLE}`,
    `stdbuf -o0 find ${expression}\n`,
  ].join('\n')
}
