import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { Area } from '../area.ts'
import type { Streams } from './streams.ts'

// Loaded at its first use: few people have a serial line.
const library = (): Promise<typeof import('serialport')> => import('serialport')

export function serialLines(streams: Streams): Area {
  return {
    capabilities: ['serial'],
    methods: {
      'serial.open': (request) => open(streams, request),
      'serial.list': async () => {
        const { SerialPort } = await library()
        // It asks udev, which small systems do without: then the path must be typed.
        const ports = await SerialPort.list().catch(() => [])
        return {
          ports: ports.map(({ path, manufacturer: name, vendorId: vid, productId: pid, serialNumber }) => ({
            ...{ path, name, vid, pid, serialNumber },
          })),
        }
      },
    },
  }
}

async function open(streams: Streams, request: Params<'serial.open'>): Promise<{ sid: string }> {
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
  await new Promise<void>((resolve, reject) => {
    port.open((error) => (error ? reject(new RpcError('SERIAL_OPEN_FAILED', error.message)) : resolve()))
  })
  const stream = streams.open({
    write: (bytes) => void port.write(bytes),
    pause: () => void port.pause(),
    resume: () => void port.resume(),
    close: () => port.close(),
  })
  port.on('data', (bytes: Buffer) => stream.output(bytes))
  // The end says the same.
  port.on('error', () => {})
  port.on('close', (failure?: Error) => {
    const lost = failure && new RpcError('SERIAL_DISCONNECTED', failure.message).toData()
    stream.end(lost ? { reason: 'error', error: lost } : { reason: 'closed' })
  })
  return { sid: stream.sid }
}
