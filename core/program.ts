import { cutText } from '#core-model/text/cut-text'
import { VERSION } from '#core-model/version'
import { toRpcError } from '#rpc/errors'
import { REQUEST_METHODS, type RequestMethod } from '#rpc/methods'
import { JsonRpcPeer } from '#rpc/peer'
import { PROTOCOL_VERSION } from '#rpc/types'
import type { Area } from './area.ts'
import { fileOperations } from './files/files.ts'
import { forwards } from './forwards/forwards.ts'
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

/** A longer message might not fit the protocol, and reporting the error would then itself fail. */
const LONGEST_FAULT = 2000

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
    fileOperations(app, channels.filesOf),
    transfers(app, channels.filesOf),
    forwards(app, connections),
    discovery(app),
    network(),
    keys(),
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
    // `process.exit` would drop pending output. Unlike that of `end`, this callback also comes if nobody reads any more.
    process.stdout.write('', () => process.exit())
  }
  app.onClose(() => void end())
  process.on('SIGTERM', () => void end())
  // An error in one connection must not end the terminals of all others.
  process.on('uncaughtException', (error) => {
    // While exiting, closing connections may still write to an application that is gone.
    if (isEnding) return
    const msg = cutText(toRpcError(error).message, LONGEST_FAULT)
    log('error', msg, { stack: error?.stack })
    app.notify('core.log', { level: 'error', msg })
  })
  // Ctrl-C in the terminal that started the application reaches the core too, but the application decides when it ends.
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
  const methods: Area['methods'] = Object.assign({}, ...[general, ...areas].map((area) => area.methods))
  for (const method of REQUEST_METHODS) serve(app, method, methods)
}

function serve<Method extends RequestMethod>(app: JsonRpcPeer, method: Method, methods: Area['methods']): void {
  app.setRequestHandler<Method>(method, methods[method])
}
