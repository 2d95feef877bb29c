import { shellWord } from '#core-model/shell-quoting'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import { orAbort } from '../abort.ts'
import type { FileSystem } from '../files/file-system.ts'
import { pathBytes } from '../files/names.ts'
import type { Connection } from '../ssh/connections.ts'
import { runCommand } from '../ssh/exec.ts'
import { abandon, type Channel, type Client, openSession } from '../ssh/ssh2.ts'
import { TimeLimit } from '../time-limit.ts'
import { SftpClient } from './client.ts'
import { RemoteFiles } from './remote.ts'
import { asCommand, asSubsystem, type Start, sudoError, throughSudo } from './server-programs.ts'

/** A login script may be slow, and sudo pauses after a wrong password. */
const START_MS = 20_000

export interface SftpChannel {
  files: FileSystem
  /** Settles when the channel has ended, for whatever reason. */
  ended: Promise<void>
  close: () => void
}

export async function openSftp(
  connection: Connection,
  sudo: Params<'sftp.open'>['sudo'],
  signal: AbortSignal,
): Promise<SftpChannel> {
  for (const start of sudo ? [throughSudo(sudo.password)] : [asSubsystem, asCommand]) {
    const channel = await orAbort(openSession(connection.client), signal, abandon)
    const limit = new TimeLimit(START_MS, 'SFTP_UNAVAILABLE')
    try {
      return await orAbort(greet(connection, channel, start), AbortSignal.any([signal, limit.signal]))
    } catch (error) {
      abandon(channel)
      signal.throwIfAborted()
      if (connection.lost) throw RpcError.fromData(connection.lost)
      if (sudo) throw limit.signal.aborted ? sudoError('no-answer') : error
    } finally {
      limit.end()
    }
  }
  throw new RpcError('SFTP_UNAVAILABLE', 'The host offers no SFTP')
}

async function greet(connection: Connection, channel: Channel, start: Start): Promise<SftpChannel> {
  const { promise: ended, resolve: noteEnd } = Promise.withResolvers<void>()
  const closed = new Promise((resolve) => channel.once('close', resolve))
  // What nobody reads would use up the channel's window.
  channel.stderr.resume()
  await start(connection.client, channel)
  const client = new SftpClient({
    write: (bytes) => void channel.write(bytes),
    close() {
      abandon(channel)
      noteEnd()
    },
  })
  const close = (): void => {
    const { lost } = connection
    client.end(lost ? RpcError.fromData(lost) : new RpcError('CONNECTION_LOST', 'The SFTP channel is closed'))
  }
  channel.on('data', (chunk: Buffer) => client.receive(chunk))
  void closed.then(close)
  return { files: await RemoteFiles.open(client, hasher(connection.client)), ended, close }
}

/** One file after the other: a server allows only a few channels at once. */
function hasher(client: Client): FileSystem['sha256'] {
  let last: Promise<unknown> = Promise.resolve()
  const hash: FileSystem['sha256'] = async (path, signal) => {
    // As input it keeps the bytes of its path, and is read by sh whatever the login shell is.
    const stdin = encodeBase64(pathBytes(`{ sha256sum || shasum -a 256 || sha256; } < ${shellWord(path)}\n`))
    // An account that may run no commands has no hash to give.
    const output = await runCommand(client, { command: 'sh', stdin }, signal).catch(() => undefined)
    signal.throwIfAborted()
    return output?.exitCode === 0 ? /^[0-9a-f]{64}\b/m.exec(decodeBase64(output.stdout).toString())?.[0] : undefined
  }
  return (path, signal) => {
    const hashed = last.then(() => hash(path, signal))
    last = Promise.allSettled([hashed])
    return hashed
  }
}
