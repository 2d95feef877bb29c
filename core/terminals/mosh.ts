/*
 * Starts mosh sessions and detects the local client. The server is started by a command over an
 * existing SSH connection and answers with a UDP port and a key. The local client then runs in a
 * pty with both, and from there on the session no longer needs SSH. What can be checked on this
 * computer is checked before the host is asked.
 */
import { once } from 'node:events'
import { homedir } from 'node:os'
import { text } from 'node:stream/consumers'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import type { Area } from '../area.ts'
import { withWords } from '../connect-errors.ts'
import { findProgram, spawnProgram } from '../programs.ts'
import type { Connections } from '../ssh/connections.ts'
import { runCommand } from '../ssh/exec.ts'
import { socketOf } from '../ssh/ssh2.ts'
import { openPty } from './pty.ts'
import type { Streams } from './streams.ts'

const CLIENT = 'mosh-client'
const BOOTSTRAP_MS = 15_000
const DETECT_MS = 3000

/**
 * The capability depends on the default client at the time of this call. A request can still name
 * another client by its path.
 */
export function mosh(connections: Connections, streams: Streams): Area {
  return {
    capabilities: findProgram(CLIENT) ? ['mosh'] : [],
    methods: {
      'mosh.open': (request, { signal }) => open(connections, streams, request, signal),
      'mosh.detect': ({ clientPath }) => detect(clientPath ?? CLIENT),
    },
  }
}

async function detect(client: string): Promise<Result<'mosh.detect'>> {
  const path = findProgram(client)
  if (!path) return { available: false }
  const child = spawnProgram(path, ['--version'], { timeout: DETECT_MS, killSignal: 'SIGKILL' })
  // Listens before any output is read, so that the event cannot be missed. The time limit also
  // ends the wait if the output stays open after the kill.
  const closed = once(child, 'close', { signal: AbortSignal.timeout(DETECT_MS) })
  // On a timeout the output counts as empty. A killed client has the exit code null, so the next
  // check reports it as unavailable.
  const [output] = await Promise.all([text(child.stdout), closed]).catch(() => [''])
  // A client that cannot print its version would not work either.
  if (child.exitCode !== 0) return { available: false }
  // Takes the first number with a dot: "mosh 1.4.0" gives "1.4.0". Without one, the version is
  // undefined and the client still counts as available.
  return { available: true, path, version: /\d+(?:\.\d+)+/.exec(output)?.[0] }
}

async function open(
  connections: Connections,
  streams: Streams,
  request: Params<'mosh.open'>,
  signal: AbortSignal,
): Promise<{ sid: string }> {
  const { connId, cols, rows, clientPath, predict = 'adaptive' } = request
  const file = findProgram(clientPath ?? CLIENT)
  if (!file) throw new RpcError('MOSH_CLIENT_MISSING', 'The program mosh-client is not installed on this computer')
  const { client } = connections.get(connId)
  // Mosh sends UDP packets directly to the host, which cannot pass a jump host.
  const address = socketOf(client).remoteAddress
  if (!address) throw new RpcError('MOSH_BOOTSTRAP_FAILED', 'Mosh needs a direct connection to the host')

  const { stdout, stderr } = await runCommand(
    client,
    { command: serverCommand(request), timeoutMs: BOOTSTRAP_MS },
    signal,
  )
  // The line may follow other output of the host's login. "MOSH CONNECT 60001 abc" gives the port
  // 60001 and the key "abc"; without such a line both are undefined.
  const [, port, key] = /^MOSH CONNECT (\d+) (\S+)/m.exec(String(stdout)) ?? []
  if (!port || !key) throw withWords('MOSH_BOOTSTRAP_FAILED', 'The host did not start mosh-server', String(stderr))
  // mosh-client takes the key from its environment, not from its arguments.
  const env = {
    ...process.env,
    MOSH_KEY: key,
    MOSH_PREDICTION_DISPLAY: predict,
    // Otherwise it takes the alternate screen, which has no scrollback, and on which a wheel types.
    MOSH_NO_TERM_INIT: '1',
    // Mosh refuses to run with any other charset.
    LC_ALL: 'C.UTF-8',
  }
  const program = { file, args: [address, port], cwd: homedir(), env, termType: 'xterm-256color', cols, rows }
  return { sid: openPty(streams, program).sid }
}

function serverCommand({
  serverCommand: program = 'mosh-server',
  portRange,
  lang = 'C.UTF-8',
}: Params<'mosh.open'>): string {
  // The range becomes part of a command line for the host's shell, so only digits and one colon
  // may pass, as in "61100:61900".
  if (portRange !== undefined && !/^\d+(?::\d+)?$/.test(portRange)) {
    throw new RpcError('INVALID_PARAMS', 'This is no range of ports', { field: 'portRange' })
  }
  if (!/^[\w.@-]+$/.test(lang)) throw new RpcError('INVALID_PARAMS', 'This is no locale', { field: 'lang' })
  // With the defaults and that range: "mosh-server new -s -c 256 -l LANG=C.UTF-8 -p 61100:61900".
  // Here `-s` binds the server to the address that the SSH connection came in on.
  return `${program} new -s -c 256 -l LANG=${lang}${portRange ? ` -p ${portRange}` : ''}`
}
