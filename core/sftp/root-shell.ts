import { RpcError } from '#rpc/errors'
import { orAbort } from '../abort.ts'
import type { FileSystem } from '../files/file-system.ts'
import { pathText } from '../files/names.ts'
import { runCommand } from '../ssh/exec.ts'
import type { Channel, Client } from '../ssh/ssh2.ts'
import { FIND_SHELL, throughSudo } from './server-programs.ts'
import { arg, errorBy } from './shell-files.ts'

/** If sudo asks for anything but the password, such as a code, it waits for ever. */
const START_MS = 20_000
const UNSUITABLE = 97
/**
 * GNU's `find` stays in the folder that it has entered, whatever is put in its place; others look each path up anew. It
 * prints one byte for each entry. With `stdbuf`, these arrive at once, and a closed channel ends it at the next entry.
 */
const FIND = `export LC_ALL=C PATH=/usr/sbin:/usr/bin:/sbin:/bin
find --version 2>/dev/null | grep -q GNU && command -v stdbuf >/dev/null || exit ${UNSUITABLE}
exec stdbuf -o0 find`

/**
 * Changes whole folders with root's rights. SFTP would look up the path of each entry anew: whoever owns a folder on it could
 * replace that with a link, and have root delete or give away what is elsewhere.
 */
export class RootShell {
  readonly #client: Client
  readonly #password: string | undefined
  readonly #closed: AbortSignal
  /** After a refusal, sudo is not asked again: some systems lock an account after a few. */
  #isUsable = true

  constructor(client: Client, password: string | undefined, closed: AbortSignal) {
    this.#client = client
    this.#password = password
    this.#closed = closed
  }

  readonly removeFolder: FileSystem['removeFolder'] = (path, signal, onRemoved) =>
    // Ends at the first failure, whose path comes last.
    this.#find(
      path,
      `${arg(path)} -depth \\( -delete -printf . -o -fprintf /dev/stderr '\\0%p' -quit \\)`,
      signal,
      onRemoved,
    )

  readonly changeOwnerBelow: FileSystem['changeOwnerBelow'] = (path, { uid = '', gid }, signal) => {
    const owner = gid === undefined ? uid : `${uid}:${gid}`
    return this.#find(path, `-H ${arg(path)} -mindepth 1 ! -type l -execdir chown -h ${owner} {} + -printf .`, signal)
  }

  async #find(
    path: string,
    expression: string,
    signal: AbortSignal,
    onEntry: (count: number) => void = () => {},
  ): Promise<number | undefined> {
    if (!this.#isUsable) return undefined
    const stop = AbortSignal.any([this.#closed, signal])
    const { program, untilReady } = throughSudo(this.#password, FIND_SHELL)
    const start = async (channel: Channel): Promise<void> => {
      try {
        await orAbort(untilReady(channel), AbortSignal.timeout(START_MS))
      } catch (error) {
        this.#isUsable = stop.aborted
        throw error
      }
    }
    let count = 0
    const stdin = Buffer.from(`${FIND} ${expression}\n`)
    const command = { command: program.command, untilReady: start, stdin, keepEnd: true }
    const ended = await runCommand(this.#client, command, stop, (channel) =>
      channel.on('data', (bytes: Buffer) => onEntry((count += bytes.length))),
    ).catch(() => undefined)
    stop.throwIfAborted()
    if (!ended || ended.exitCode === UNSUITABLE) return undefined
    if (ended.exitCode === null) throw new RpcError('CONNECTION_LOST', 'The command on the host was cut off')
    if (ended.exitCode === 0) return count
    const [complaint = '', failed = path] = pathText(ended.stderr).split('\0')
    throw errorBy(complaint.trim(), failed)
  }
}
