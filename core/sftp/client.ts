import { RpcError } from '#rpc/errors'
import { SshReader } from '../ssh/wire.ts'
import { ResponseType, type Field, packet, packetSplitter, Request, VERSION } from './packets.ts'

/** From this size on, copying bytes into a shared buffer costs more than a separate write. */
const LARGE_BYTES = 32 * 1024
/**
 * File content that may be in flight beyond what the connection itself holds: as much as OpenSSH's server accepts on a
 * channel, and its own client sends. With a quarter of it, jump hosts, proxies and relays with Nagle's algorithm often
 * hold back the end of what is in flight for 40 ms, and nothing else moves meanwhile.
 */
const BACKLOG_BYTES = 2 * 1024 * 1024
/**
 * The same while somebody types on the connection: one of the largest requests. The server, this process and the disk
 * then take turns instead of all working at once, and a key press has less to wait for. OpenSSH copies its whole backlog
 * each time that grows by 32 KB, and echoes nothing meanwhile.
 */
const TYPING_BACKLOG_BYTES = 256 * 1024
/** File content that is sent in one turn of the event loop. With the whole backlog, a turn takes over 20 ms. */
const TURN_BYTES = 512 * 1024
/** What OpenSSH's server accepts on a channel in one round trip. At this distance, that is 100 MB a second. */
const WINDOW = { bytes: 2 * 1024 * 1024, ms: 20 }
/** What a connection of two gigabits holds per millisecond of round-trip time. */
const LINE_BYTES_PER_MS = 256 * 1024

export interface Reply {
  type: number
  /** Positioned after the request id. */
  reader: SshReader
  /** Set if the reply is only a status. */
  status?: { code: number; message: string }
}

export interface PacketChannel {
  write(bytes: Buffer): void
  close(): void
  /** Whether somebody types in a terminal on the same connection. */
  isTypedBeside(): boolean
}

interface Asking extends PromiseWithResolvers<Reply> {
  packets: Buffer[]
  contentBytes: number
  sentAt: number
}

/** Numbers the requests to one SFTP server, sends them in order and matches the replies to them. */
export class SftpClient {
  /** Resolves with the names of the server's extensions once it has sent its version. */
  readonly greeted: Promise<ReadonlySet<string>>
  readonly #greeting = Promise.withResolvers<ReadonlySet<string>>()
  readonly #channel: PacketChannel
  readonly #waiting = new Map<number, Asking>()
  /**
   * Small requests wait here too: if a close overtook a write, the server could have reused the handle for another
   * file.
   */
  readonly #unsent: Asking[] = []
  readonly #split = packetSplitter((bytes) => this.#take(new SshReader(bytes)))
  #gathered: Buffer[] = []
  #nextId = 0
  #bytesUnderWay = 0
  #sentInTurn = 0
  #fastestMs = Number.POSITIVE_INFINITY
  #endedBy: RpcError | undefined

  constructor(channel: PacketChannel) {
    this.#channel = channel
    this.greeted = this.#greeting.promise
    channel.write(packet(Request.INIT, [VERSION]))
  }

  /** `content` is the last field: the bytes to write, which are not copied, or the number of bytes to read. */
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

  /** Whether requests are under way. */
  get isBusy(): boolean {
    return this.#waiting.size > 0
  }

  /** Whether requests wait because the server is distant, and accepts only so much on a channel. */
  get isHeldUp(): boolean {
    return this.#fastestMs > WINDOW.ms && this.#bytesUnderWay > WINDOW.bytes
  }

  receive(chunk: Buffer): void {
    try {
      if (!this.#endedBy) this.#split(chunk)
    } catch {
      this.end(new RpcError('SFTP_FAILURE', 'The server does not speak SFTP'))
    }
  }

  /** Rejects all pending and all later requests. */
  end(reason: RpcError): void {
    if (this.#endedBy) return
    this.#endedBy = reason
    for (const { reject } of [this.#greeting, ...this.#waiting.values()]) reject(reason)
    this.#waiting.clear()
    this.#unsent.length = 0
    this.#channel.close()
  }

  #take(reader: SshReader): void {
    const type = reader.bytes(1)[0]!
    const id = reader.uint32()
    if (type === ResponseType.VERSION) return this.#greeting.resolve(readExtensions(reader))
    const asking = this.#waiting.get(id)
    if (!asking?.sentAt) throw new RangeError('A reply to no request')
    // Old servers send no message.
    const status =
      type === ResponseType.STATUS ? { code: reader.uint32(), message: reader.isAtEnd ? '' : reader.text() } : undefined
    this.#waiting.delete(id)
    this.#bytesUnderWay -= asking.contentBytes
    this.#fastestMs = Math.min(this.#fastestMs, performance.now() - asking.sentAt)
    asking.resolve({ type, reader, status })
    this.#sendWhatFits()
  }

  #sendWhatFits(): void {
    const backlog = this.#channel.isTypedBeside() ? TYPING_BACKLOG_BYTES : BACKLOG_BYTES
    const most = backlog + this.#fastestMs * LINE_BYTES_PER_MS
    while (
      this.#unsent[0] &&
      this.#sentInTurn < TURN_BYTES &&
      this.#bytesUnderWay + this.#unsent[0].contentBytes <= most
    ) {
      const asking = this.#unsent.shift()!
      this.#countInTurn(asking.contentBytes)
      this.#bytesUnderWay += asking.contentBytes
      asking.sentAt = performance.now()
      for (const bytes of asking.packets) this.#send(bytes)
    }
  }

  #countInTurn(bytes: number): void {
    if (this.#sentInTurn === 0 && bytes > 0)
      setImmediate(() => {
        this.#sentInTurn = 0
        this.#sendWhatFits()
      })
    this.#sentInTurn += bytes
  }

  /** Small requests of one turn of the event loop are sent together: each write is a packet to encrypt and send. */
  #send(bytes: Buffer): void {
    if (bytes.length >= LARGE_BYTES) {
      this.#flush()
      this.#channel.write(bytes)
    } else if (this.#gathered.push(bytes) === 1) setImmediate(() => this.#flush())
  }

  #flush(): void {
    if (this.#gathered.length > 0 && !this.#endedBy) this.#channel.write(Buffer.concat(this.#gathered))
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
