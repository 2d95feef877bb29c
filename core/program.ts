import { RpcError } from '#rpc/errors'
import { REQUEST_METHODS, type RequestMethod } from '#rpc/methods'
import { JsonRpcPeer, type RequestHandler } from '#rpc/peer'
import { PROTOCOL_VERSION } from '#rpc/types'
import type { Area } from './area.ts'
import { fileOperations } from './files/files.ts'
import { forwards } from './forwards/forwards.ts'
import { keyExport } from './keys/export-to-host.ts'
import { keys } from './keys/keys.ts'
import { log, setLogLevel } from './log.ts'
import { discovery } from './network/discovery.ts'
import { network } from './network/network.ts'
import { SftpChannels } from './sftp/channels.ts'
import { Connections } from './ssh/connections.ts'
import { commands } from './ssh/exec.ts'
import { stdioTransport } from './stdio.ts'
import { stepCa } from './step-ca/step-ca.ts'
import { localTerminals } from './terminals/local.ts'
import { mosh } from './terminals/mosh.ts'
import { serialLines } from './terminals/serial.ts'
import { shells } from './terminals/shell.ts'
import { Streams } from './terminals/streams.ts'
import { telnet } from './terminals/telnet.ts'
import { transfers } from './transfers/transfers.ts'

const VERSION = '1.0.0'

export function run(): void {
  const app = new JsonRpcPeer(stdioTransport(), {
    validation: 'full',
    onProtocolError: (error) => log('debug', error.message),
  })
  const streams = new Streams(app)
  const connections = new Connections(app)
  const channels = new SftpChannels(connections)
  const areas: Area[] = [
    streams,
    connections,
    commands(connections),
    localTerminals(streams),
    shells(connections, streams),
    channels,
    fileOperations(channels.filesOf),
    transfers(app, channels.filesOf),
    forwards(app, connections),
    discovery(app),
    network(),
    keys(),
    keyExport(connections),
    stepCa(),
    telnet(app, streams),
    serialLines(streams),
    mosh(connections, streams),
  ]

  let isEnding = false
  const end = async (): Promise<void> => {
    if (isEnding) return
    isEnding = true
    await Promise.allSettled(areas.map(async (area) => area.dispose?.()))
    // An exit would drop what is still to be written.
    process.stdout.end(() => process.exit())
  }
  app.onClose(() => void end())
  process.on('SIGTERM', () => void end())
  // A fault in one connection must not end the terminals of all others.
  process.on('uncaughtException', (error) => log('error', error.message, { stack: error.stack }))
  // Ctrl-C in the terminal that started the application reaches the core too; the application decides.
  process.on('SIGINT', () => {})

  const general: Area = {
    methods: {
      'core.hello': () => ({
        version: VERSION,
        protocolVersion: PROTOCOL_VERSION,
        capabilities: [...new Set(areas.flatMap(({ capabilities = [] }) => capabilities))],
      }),
      'core.shutdown': () => void setImmediate(() => void end()),
      'core.setLogLevel': ({ level }) => setLogLevel(level),
    },
  }
  for (const method of REQUEST_METHODS) app.setRequestHandler(method, handlerOf(method, [general, ...areas]))
}

function handlerOf<Method extends RequestMethod>(method: Method, areas: readonly Area[]): RequestHandler<Method> {
  for (const { methods } of areas) {
    const handler = methods[method]
    if (handler) return handler
  }
  return () => {
    throw new RpcError('NOT_IMPLEMENTED', `${method} is not available`)
  }
}
