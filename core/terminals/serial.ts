import * as fs from 'node:fs'
import { promisify } from 'node:util'
import type { SerialPort } from 'serialport'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { Area } from '../area.ts'
import { withWords } from '../connect-errors.ts'
import type { Streams } from './streams.ts'

const read = promisify(fs.read)

// Loaded on first use, because few people have serial lines.
const library = (): Promise<typeof import('serialport')> => import('serialport')

export function serialLines(streams: Streams): Area {
  return {
    capabilities: ['serial'],
    methods: {
      'serial.open': (request, { signal }) => open(streams, request, signal),
      'serial.list': async () => {
        const { SerialPort } = await library()
        // The library runs udevadm, which minimal systems lack. The path must then be typed.
        const ports = await SerialPort.list().catch(() => [])
        return {
          ports: ports.map(({ path, manufacturer, vendorId, productId, serialNumber }) => ({
            path,
            name: manufacturer,
            vid: vendorId,
            pid: productId,
            serialNumber,
          })),
        }
      },
    },
  }
}

async function open(streams: Streams, request: Params<'serial.open'>, signal: AbortSignal): Promise<{ sid: string }> {
  const { path, baud: baudRate, dataBits, stopBits, parity, flow } = request
  const { SerialPort } = await library()
  const port = new SerialPort({
    path,
    baudRate,
    dataBits,
    stopBits: stopBits === '1.5' ? 1.5 : stopBits === '2' ? 2 : 1,
    parity,
    rtscts: flow === 'rtscts',
    xon: flow === 'xonxoff',
    xoff: flow === 'xonxoff',
    autoOpen: false,
  })
  const failure = await new Promise<Error | null>((resolve) => port.open(resolve))
  if (failure) throw await openError(path, failure.message)
  // An open port is locked for everybody else.
  if (signal.aborted) port.close()
  signal.throwIfAborted()
  fixLibraryBugs(port)
  const stream = streams.open({
    write: (bytes) => void port.write(bytes),
    pause: () => void port.pause(),
    resume: () => void port.resume(),
    close: () => port.close(),
  })
  port.on('data', (bytes: Buffer) => stream.output(bytes))
  // "close" reports the same error.
  port.on('error', () => {})
  port.on('close', (failure?: Error) => {
    const lost = new RpcError('SERIAL_DISCONNECTED', 'The device went away')
    stream.end(failure ? { reason: 'error', error: lost.toData() } : { reason: 'closed' })
  })
  return { sid: stream.sid }
}

const BY_ERRNO: Record<string, ConnectFault['variant']> = { EBUSY: 'busy', ENOENT: 'missing', EACCES: 'denied' }

async function openError(path: string, message: string): Promise<RpcError> {
  const variant = message.endsWith('Cannot lock port') ? 'busy' : BY_ERRNO[await errnoOf(path)]
  if (variant) return new RpcError('SERIAL_OPEN_FAILED', message, { variant })
  // The library puts a word of its own before the system's.
  return withWords('SERIAL_OPEN_FAILED', 'The port cannot be opened', message.replace(/^Error: /, ''))
}

/** The library reports no error codes, so the port is opened once more to get the system's. */
async function errnoOf(path: string): Promise<string> {
  const { O_RDWR, O_NOCTTY, O_NONBLOCK } = fs.constants
  try {
    const port = await fs.promises.open(path, O_RDWR | O_NOCTTY | O_NONBLOCK)
    await port.close()
    return ''
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? ''
  }
}

interface UnixPort {
  fd: number
  poller: { once: (event: string, done: (error: Error | null) => void) => void }
  read: (buffer: Buffer, offset: number, length: number) => Promise<{ buffer: Buffer; bytesRead: number }>
}

/** Fixes two bugs of the library: delayed input, and a lost device that is never noticed. */
function fixLibraryBugs({ port }: SerialPort): void {
  const line = port as unknown as UnixPort
  const once = line.poller.once.bind(line.poller)
  // The poller calls back from outside the event loop, so pending promises would not run before the next event.
  line.poller.once = (event, done) => once(event, (error) => void setImmediate(done, error))
  line.read = async (buffer, offset, length) => {
    for (;;) {
      try {
        const { bytesRead } = await read(line.fd, buffer, offset, length, null)
        if (bytesRead > 0) return { buffer, bytesRead }
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') throw error
        await new Promise<void>((resolve, reject) => {
          line.poller.once('readable', (failure) => (failure ? reject(failure) : resolve()))
        })
        continue
      }
      // A read that returns nothing without waiting means that the device is gone. The library would retry forever.
      throw new Error('End of the line')
    }
  }
}
