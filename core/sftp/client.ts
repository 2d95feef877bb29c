import { RpcError } from '#rpc/errors'
import { SshReader } from '../ssh/wire.ts'
import { Answer, type Field, packet, packetSplitter, Request, VERSION } from './packets.ts'

/** From this size on, copying bytes into one write costs more than a write of their own. */
const LARGE_BYTES = 32 * 1024
/**
 * File content that may be under way beyond what the line itself holds: two of the largest requests. More only waits,
 * and keys with it. OpenSSH copies its whole backlog at every 32 KB that it grows, and echoes nothing meanwhile.
 */
const BACKLOG_BYTES = 512 * 1024
/** What a line of two gigabits holds for each millisecond there and back. */
const LINE_BYTES_PER_MS = 256 * 1024

export interface Reply {
  type: number
  /** Stands at what follows the id. */
  reader: SshReader
  /** Of a reply that says no more than how it went. */
  status?: { code: number; message: string }
}

/** What carries the packets. */
export interface Line {
  write(bytes: Buffer): void
  close(): void
}

interface Asking extends PromiseWithResolvers<Reply> {
  packets: Buffer[]
  contentBytes: number
  sentAt: number
}

/** Numbers the requests to one SFTP server, sends them in their order and hands each its reply. */
export class SftpClient {
  /** The names of the server's extensions, once it has greeted. */
  readonly greeted: Promise<ReadonlySet<string>>
  readonly #greeting = Promise.withResolvers<ReadonlySet<string>>()
  readonly #line: Line
  readonly #waiting = new Map<number, Asking>()
  /** Small ones wait here too: a handle that is closed ahead of a write may be another file's by then. */
  readonly #unsent: Asking[] = []
  readonly #split = packetSplitter((bytes) => this.#take(new SshReader(bytes)))
  #gathered: Buffer[] = []
  #nextId = 0
  #bytesUnderWay = 0
  #fastestMs = Number.POSITIVE_INFINITY
  #endedBy: RpcError | undefined

  constructor(line: Line) {
    this.#line = line
    this.greeted = this.#greeting.promise
    line.write(packet(Request.INIT, [VERSION]))
  }

  /** `content` is the last field: the bytes to write, which are not copied, or how many to read. */
  ask(type: number, fields: readonly Field[], content?: Buffer | number): Promise<Reply> {
    if (this.#endedBy) return Promise.reject(this.#endedBy)
    const id = this.#nextId++ >>> 0
    const contentBytes = typeof content === 'object' ? content.length : (content ?? 0)
    const head = content === undefined ? [id, ...fields] : [id, ...fields, contentBytes]
    const packets = typeof content === 'object' ? [packet(type, head, contentBytes), content] : [packet(type, head)]
    const asking = { ...Promise.withResolvers<Reply>(), packets, contentBytes, sentAt: 0 }
    this.#waiting.set(id, asking)
    this.#unsent.push(asking)
    this.#sendWhatFits()
    return asking.promise
  }

  receive(chunk: Buffer): void {
    try {
      if (!this.#endedBy) this.#split(chunk)
    } catch {
      this.end(new RpcError('SFTP_FAILURE', 'The server does not speak SFTP'))
    }
  }

  /** Fails all that waits and all that is asked from now on. */
  end(reason: RpcError): void {
    if (this.#endedBy) return
    this.#endedBy = reason
    for (const { reject } of [this.#greeting, ...this.#waiting.values()]) reject(reason)
    this.#waiting.clear()
    this.#unsent.length = 0
    this.#line.close()
  }

  #take(reader: SshReader): void {
    const type = reader.bytes(1)[0]!
    const id = reader.uint32()
    if (type === Answer.VERSION) return this.#greeting.resolve(readExtensions(reader))
    const asking = this.#waiting.get(id)
    if (!asking?.sentAt) throw new RangeError('A reply to no request')
    // Old servers send no message.
    const status =
      type === Answer.STATUS ? { code: reader.uint32(), message: reader.isAtEnd ? '' : reader.text() } : undefined
    this.#waiting.delete(id)
    this.#bytesUnderWay -= asking.contentBytes
    this.#fastestMs = Math.min(this.#fastestMs, performance.now() - asking.sentAt)
    asking.resolve({ type, reader, status })
    this.#sendWhatFits()
  }

  #sendWhatFits(): void {
    const most = BACKLOG_BYTES + this.#fastestMs * LINE_BYTES_PER_MS
    while (this.#unsent[0] && this.#bytesUnderWay + this.#unsent[0].contentBytes <= most) {
      const asking = this.#unsent.shift()!
      this.#bytesUnderWay += asking.contentBytes
      asking.sentAt = performance.now()
      for (const bytes of asking.packets) this.#send(bytes)
    }
  }

  /** The small requests of one turn of the event loop leave together: each write is a packet to encrypt and send. */
  #send(bytes: Buffer): void {
    if (bytes.length >= LARGE_BYTES) {
      this.#flush()
      this.#line.write(bytes)
    } else if (this.#gathered.push(bytes) === 1) setImmediate(() => this.#flush())
  }

  #flush(): void {
    if (this.#gathered.length > 0 && !this.#endedBy) this.#line.write(Buffer.concat(this.#gathered))
    this.#gathered = []
  }
}

function readExtensions(reader: SshReader): Set<string> {
  const names = new Set<string>()
  while (!reader.isAtEnd) {
    names.add(reader.text())
    reader.string() // Its version.
  }
  return names
}
