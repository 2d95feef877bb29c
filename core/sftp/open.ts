import { once } from 'node:events'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import { orAbort } from '../abort.ts'
import type { FileSystem } from '../files/file-system.ts'
import { type Connection, endError } from '../ssh/connections.ts'
import { startSession } from '../ssh/session.ts'
import { abandon, type Channel, type Program, RefusedRequest, socketOf, widenWindow } from '../ssh/ssh2.ts'
import { TimeLimit } from '../time-limit.ts'
import { SftpClient } from './client.ts'
import { HostShell } from './host-shell.ts'
import { RemoteFiles } from './remote.ts'
import { RootShell } from './root-shell.ts'
import {
  asCommand,
  asSubsystem,
  type CommandProgram,
  FIND_SHELL,
  type ServerProgram,
  sudoError,
  throughSudo,
} from './server-programs.ts'
import { ShellFiles } from './shell-files.ts'

/** A login script may be slow, and sudo pauses after a wrong password. */
const START_MS = 20_000
/**
 * Added to the library's window of 2 MB, which would limit downloads from a host at 80 ms to 25 MB a second. With more,
 * key presses beside them wait longer. A jump host passes on no more than 2 MB; the rest waits there.
 */
const EXTRA_WINDOW_BYTES = { direct: 3 * 1024 * 1024, throughJump: 1024 * 1024 }
/** After a pause of this length, a copy no longer holds back for the next key press. */
const TYPING_PAUSE_MS = 1000
/** What arrives in smaller pieces does not fill a TCP packet. */
const PACKET_BYTES = 1000

export interface SftpChannel {
  files: FileSystem
  transport: Result<'sftp.open'>['transport']
  /** Settles when the channel has ended, for whatever reason. */
  ended: Promise<unknown>
  close: () => void
}

/** One way to access the files: an SFTP server or shell commands. */
interface Way {
  program: Program
  expectedMs?: number
  /** `closed` aborts when the channel ends. */
  open(connection: Connection, channel: Channel, closed: AbortSignal): Promise<Pick<SftpChannel, 'files' | 'transport'>>
}

export async function openSftp(
  connection: Connection,
  sudo: Params<'sftp.open'>['sudo'],
  signal: AbortSignal,
): Promise<SftpChannel> {
  const loginShell = connection.hops.at(-1)!.login.username === 'root' ? asCommand(FIND_SHELL) : undefined
  const ways = sudo
    ? [bySftp(throughSudo(sudo.password), throughSudo(sudo.password, FIND_SHELL))]
    : [bySftp(asSubsystem, loginShell), bySftp(asCommand(), loginShell), byShell]
  for (const way of ways) {
    const limit = new TimeLimit(START_MS, 'SFTP_UNAVAILABLE')
    try {
      return await openBy(way, connection, AbortSignal.any([signal, limit.signal]))
    } catch (error) {
      signal.throwIfAborted()
      if (connection.lost) throw RpcError.fromData(connection.lost)
      const isRefused = error instanceof RefusedRequest
      // If the host refuses a channel, the other ways would fail too.
      if (!isRefused && error instanceof RpcError && error.kind === 'CHANNEL_OPEN_FAILED') throw error
      if (sudo) throw limit.signal.aborted ? sudoError('no-answer') : isRefused ? sudoError('failed') : error
    } finally {
      limit.end()
    }
  }
  throw new RpcError('SFTP_UNAVAILABLE', 'The host offers no access to its files', { variant: 'none' })
}

async function openBy(way: Way, connection: Connection, signal: AbortSignal): Promise<SftpChannel> {
  const channel = await startSession(connection.client, way.program, signal, way.expectedMs)
  const end = new AbortController()
  const ended = once(end.signal, 'abort')
  const close = (): void => {
    end.abort(endError(connection, 'The SFTP channel is closed'))
    abandon(channel)
  }
  // Unread output would fill the channel's window.
  channel.once('close', close).stderr.resume()
  try {
    return { ...(await orAbort(way.open(connection, channel, end.signal), signal)), ended, close }
  } catch (error) {
    close()
    throw error
  }
}

/**
 * `rootShell` starts a shell with root's rights, if the server has them. An extra channel only helps another one, and
 * opens none itself.
 */
function bySftp({ program, untilReady }: ServerProgram, rootShell: CommandProgram | undefined, isExtra = false): Way {
  return {
    program,
    // The first one has shown that the server runs on.
    expectedMs: isExtra ? 0 : undefined,
    async open(connection, channel, closed) {
      const { client, hops } = connection
      await untilReady?.(channel)
      closed.throwIfAborted()
      const isDirect = hops.length === 1
      // A jump host would hold back the end of a small backlog for 40 ms, and the echo of the next key with it.
      const isTypedBeside = (): boolean =>
        isDirect && performance.now() - (connection.typedAt ?? -Infinity) < TYPING_PAUSE_MS
      const sftp = new SftpClient({
        write: (bytes) => void channel.write(bytes),
        close: () => abandon(channel),
        isTypedBeside,
      })
      // The system acknowledges a small packet only after 40 ms, unless it has something to send. Until then, a jump host
      // or relay with Nagle's algorithm would hold back the next echo, and the rest of a copy. While idle, this would hold
      // back the next key instead, and go on forever with a jump host that answers each packet.
      const line = socketOf(hops[0]!.client)
      const acknowledge = (bytes: Buffer): void => {
        if (bytes.length >= PACKET_BYTES || !sftp.isBusy) return
        const sent = line.bytesWritten
        setImmediate(() => line.bytesWritten === sent && widenWindow(client, channel, 0))
      }
      line.on('data', acknowledge)
      channel.once('close', () => line.off('data', acknowledge))
      channel.on('data', (chunk: Buffer) => sftp.receive(chunk))
      widenWindow(client, channel, isDirect ? EXTRA_WINDOW_BYTES.direct : EXTRA_WINDOW_BYTES.throughJump)
      closed.addEventListener('abort', () => sftp.end(closed.reason as RpcError))
      const files = await RemoteFiles.open(sftp, new HostShell(client, closed))
      if (rootShell) files.folders = new RootShell(client, rootShell, closed, () => files.stat('/'))
      // Behind a jump host, all channels share the window of one. Sudo would ask again.
      if (isDirect && !untilReady && !isExtra)
        files.openExtra = (stop) => openBy(bySftp(asSubsystem, undefined, true), connection, stop)
      return { transport: 'sftp', files }
    },
  }
}

/** This channel carries no data. It keeps the connection in use, and ends with it. */
const byShell: Way = {
  program: { kind: 'command', command: 'cat' },
  expectedMs: 0,
  async open({ client }, channel, closed) {
    channel.resume()
    return { transport: 'scp', files: await ShellFiles.open(new HostShell(client, closed)) }
  },
}
