import pLimit from 'p-limit'
import { newId } from '#core-model/ids'
import { shellWord } from '#core-model/text/shell-quoting'
import { RpcError } from '#rpc/errors'
import { type FileSystem, type Found, hasKind } from '../files/file-system.ts'
import { likenessScript, readLikeness } from '../files/likeness.ts'
import { word } from '../files/script-word.ts'
import { inGroups } from '../in-groups.ts'
import { type Command, runCommand } from '../ssh/exec.ts'
import type { Client } from '../ssh/ssh2.ts'

/** OpenSSH allows ten channels per connection, and the terminals need some. */
const COMMANDS_AT_ONCE = 3
/** Each script moves a few megabytes at most, but the connection may be slow. */
const STEP_MS = 30_000
/** Separates the output from whatever a login script prints before it. */
const MARK = '@OUTPUT@'

/** Runs scripts in the host's sh, whatever the login shell is. */
export class HostShell {
  readonly #client: Client
  readonly #closed: AbortSignal
  readonly #inTurn = pLimit(COMMANDS_AT_ONCE)

  constructor(client: Client, closed: AbortSignal) {
    this.#client = client
    this.#closed = closed
  }

  /** Returns the output, or rejects as "SFTP_FAILURE" with the script's last error message. */
  run(script: string, stdin?: Buffer): Promise<Buffer> {
    return this.#inTurn(() => this.#run(script, { stdin, expectedMs: STEP_MS }, this.#closed))
  }

  readonly sha256: FileSystem['sha256'] = async (path, size, signal) => {
    const output = await this.#try(
      `head -c ${size} < ${word(path)} | { sha256sum || shasum -a 256 || sha256; }`,
      signal,
    )
    return /^[0-9a-f]{64}\b/.exec(String(output))?.[0]
  }

  /** Writes one file into another, if both are still what was found. */
  readonly overwrite = (from: Found, to: Found): Promise<boolean> =>
    this.#overwrite(word(from.path), identityOf(from), word(to.path), identityOf(to))

  readonly #overwrite = inGroups(async (files: [from: string, source: string, to: string, target: string][]) => {
    // Each is opened once: a link that somebody puts there later leads nowhere.
    const steps = files.map(([from, source, to, target]) => {
      const isFound = `[ "$(stat -Lc '%u %g %s %Y' /proc/self/fd/3 /proc/self/fd/4)" = "${source}\n${target}" ]`
      return `( exec 3< ${from} 4<> ${to} && ${isFound} && cat <&3 > /proc/self/fd/4 ) && printf y || printf n`
    })
    const output = String(await this.#try(`{ ${steps.join('; ')}; } 2>/dev/null`))
    return files.map((_, index) => output[index] === 'y')
  })

  /** As in `FileSystem`. Undefined where the account may not run commands. */
  readonly isAlike: (part: string, path: string) => Promise<boolean | undefined> = inGroups(async (files) => {
    const asked = this.#inTurn(() => this.#run(likenessScript(files), {}, this.#closed))
    const output = await asked.catch((error: unknown) => {
      // Otherwise the host might tell more a moment later.
      return hasKind(error, 'SFTP_FAILURE') ? '' : undefined
    })
    return output === undefined ? files.map(() => false) : readLikeness(String(output), files.length)
  })

  /** What the host says when a new file of this size is written into a folder. Undefined if nothing speaks against it. */
  readonly complaint = async (folder: string, bytes: number): Promise<string | undefined> => {
    const file = word(`${folder}/.velmarch-${newId()}`)
    const trial = this.run(`head -c ${bytes} /dev/zero > ${file}; code=$?; rm -f ${file}; exit $code`)
    return trial.then(
      () => undefined,
      (error: Error) => error.message,
    )
  }

  /** Takes as long as it needs. Returns nothing if it fails, or if the account may not run commands. */
  async #try(script: string, signal = this.#closed): Promise<Buffer | undefined> {
    const stop = AbortSignal.any([this.#closed, signal])
    const output = await this.#inTurn(() => this.#run(script, {}, stop)).catch(() => undefined)
    signal.throwIfAborted()
    return output
  }

  async #run(script: string, options: Omit<Command, 'command'>, signal: AbortSignal): Promise<Buffer> {
    signal.throwIfAborted()
    const command = `sh -c ${shellWord(`export LC_ALL=C; printf ${MARK}; ${script}`)}`
    const { stdout, stderr, exitCode, truncated } = await runCommand(this.#client, { command, ...options }, signal)
    const start = stdout.indexOf(MARK)
    if (exitCode === null) throw new RpcError('CONNECTION_LOST', 'The command on the host was cut off')
    if (truncated) throw new RpcError('SFTP_FAILURE', 'The answer is too long')
    if (exitCode !== 0 || start < 0) throw new RpcError('SFTP_FAILURE', stderr.toString().trim())
    return stdout.subarray(start + MARK.length)
  }
}

function identityOf({ facts: { uid, gid, size, mtime } }: Found): string {
  return `${uid} ${gid} ${size} ${Math.floor(mtime / 1000)}`
}
