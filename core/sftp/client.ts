import { RpcError } from '#rpc/errors'
import { SshReader } from '../ssh/wire.ts'
import { Answer, type Field, packet, packetSplitter, Request, VERSION } from './packets.ts'

/** From this size on, copying bytes into one write costs more than a write of their own. */
const LARGE_BYTES = 32 * 1024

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

/** Numbers the requests to one SFTP server and hands each its reply. Any number may be under way. */
export class SftpClient {
  /** The names of the server's extensions, once it has greeted. */
  readonly greeted: Promise<ReadonlySet<string>>
  readonly #greeting = Promise.withResolvers<ReadonlySet<string>>()
  readonly #line: Line
  readonly #waiting = new Map<number, PromiseWithResolvers<Reply>>()
  readonly #split = packetSplitter((bytes) => this.#take(new SshReader(bytes)))
  #gathered: Buffer[] = []
  #nextId = 0
  #endedBy: RpcError | undefined

  constructor(line: Line) {
    this.#line = line
    this.greeted = this.#greeting.promise
    line.write(packet(Request.INIT, [VERSION]))
  }

  /** `data` is the last field, and is not copied. */
  ask(type: number, fields: readonly Field[], data?: Buffer): Promise<Reply> {
    if (this.#endedBy) return Promise.reject(this.#endedBy)
    const id = this.#nextId++ >>> 0
    this.#send(data ? packet(type, [id, ...fields, data.length], data.length) : packet(type, [id, ...fields]))
    if (data) this.#send(data)
    const reply = Promise.withResolvers<Reply>()
    this.#waiting.set(id, reply)
    return reply.promise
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
    this.#line.close()
  }

  #take(reader: SshReader): void {
    const type = reader.bytes(1)[0]!
    const id = reader.uint32()
    if (type === Answer.VERSION) return this.#greeting.resolve(readExtensions(reader))
    const reply = this.#waiting.get(id)
    if (!reply) throw new RangeError('A reply to no request')
    // Old servers send no message.
    const status =
      type === Answer.STATUS ? { code: reader.uint32(), message: reader.isAtEnd ? '' : reader.text() } : undefined
    this.#waiting.delete(id)
    reply.resolve({ type, reader, status })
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
