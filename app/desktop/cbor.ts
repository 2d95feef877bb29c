/**
 * The binary form of the browser's control protocol: CBOR in which every map and array is in an envelope (a tagged
 * byte string with a 32-bit length), so that a reader can skip it unread.
 */
const ENVELOPE = [0xd8, 0x18, 0x5a]
const ENVELOPE_BYTES = 7
const [MAP, LIST, END] = [0xbf, 0x9f, 0xff]

/** A `Uint16Array` is text in UTF-16, a `Uint8Array` bytes. */
export function encodeCbor(value: unknown): Buffer {
  const parts: Buffer[] = []
  write(value, parts)
  return Buffer.concat(parts)
}

/** The length of the message that begins here, or null while too little of it has come. */
export function cborLength(data: Buffer): number | null {
  if (data.length < ENVELOPE_BYTES) return null
  if (ENVELOPE.some((byte, i) => data[i] !== byte)) throw new Error('Not a message of the browser')
  return ENVELOPE_BYTES + data.readUInt32BE(3)
}

export function decodeCbor(data: Buffer): unknown {
  return new Reader(data).value()
}

function write(value: unknown, parts: Buffer[]): void {
  if (typeof value === 'string') {
    const text = Buffer.from(value)
    parts.push(head(3, text.length), text)
  } else if (typeof value === 'number') {
    parts.push(Number.isInteger(value) && Math.abs(value) < 2 ** 31 ? integer(value) : double(value))
  } else if (typeof value === 'boolean') parts.push(Buffer.of(value ? 0xf5 : 0xf4))
  else if (value instanceof Uint16Array) parts.push(head(2, value.byteLength), asBytes(value))
  else if (value instanceof Uint8Array) parts.push(Buffer.of(0xd6), head(2, value.length), asBytes(value))
  else if (typeof value === 'object' && value !== null) {
    const body: Buffer[] = []
    if (Array.isArray(value)) for (const item of value) write(item, body)
    else
      for (const [key, member] of Object.entries(value))
        if (member !== undefined) {
          write(key, body)
          write(member, body)
        }
    const start = Buffer.from([...ENVELOPE, 0, 0, 0, 0, Array.isArray(value) ? LIST : MAP])
    start.writeUInt32BE(
      body.reduce((sum, part) => sum + part.length, 2),
      3,
    )
    parts.push(start, ...body, Buffer.of(END))
  } else parts.push(Buffer.of(0xf6))
}

const asBytes = ({ buffer, byteOffset, byteLength }: Uint8Array | Uint16Array): Buffer =>
  Buffer.from(buffer, byteOffset, byteLength)

function head(type: number, length: number): Buffer {
  if (length < 24) return Buffer.of((type << 5) | length)
  const bytes = Buffer.alloc(5)
  bytes[0] = (type << 5) | 26
  bytes.writeUInt32BE(length, 1)
  return bytes
}

const integer = (value: number): Buffer => (value < 0 ? head(1, -1 - value) : head(0, value))

function double(value: number): Buffer {
  const bytes = Buffer.alloc(9, 0xfb)
  bytes.writeDoubleBE(value, 1)
  return bytes
}

class Reader {
  readonly #data: Buffer
  #at = 0

  constructor(data: Buffer) {
    this.#data = data
  }

  value(): unknown {
    const first = this.#byte()
    if (first === MAP) return this.#map()
    if (first === LIST) return this.#list()
    if (first >= 0xe0) return this.#simple(first)
    const number = this.#number(first & 31)
    switch (first >> 5) {
      case 0:
        return number
      case 1:
        return -1 - number
      case 2:
        return this.#bytes(number).toString('utf16le')
      case 3:
        return this.#bytes(number).toString()
      default: {
        // A tag: 24 begins an envelope, 22 marks bytes. Either is followed by a byte string.
        const length = this.#number(this.#byte() & 31)
        return number === 24 ? this.value() : this.#bytes(length)
      }
    }
  }

  #map(): Record<string, unknown> {
    const map: Record<string, unknown> = {}
    while (this.#data[this.#at] !== END) map[String(this.value())] = this.value()
    this.#at++
    return map
  }

  #list(): unknown[] {
    const list: unknown[] = []
    while (this.#data[this.#at] !== END) list.push(this.value())
    this.#at++
    return list
  }

  #simple(first: number): unknown {
    if (first === 0xfb) return this.#bytes(8).readDoubleBE()
    return first === 0xf6 ? null : first === 0xf5
  }

  #number(size: number): number {
    if (size < 24) return size
    const length = 2 ** (size - 24)
    if (length === 8) return Number(this.#bytes(8).readBigUInt64BE())
    return this.#bytes(length).readUIntBE(0, length)
  }

  #byte(): number {
    return this.#bytes(1).readUInt8()
  }

  #bytes(length: number): Buffer {
    this.#at += length
    return this.#data.subarray(this.#at - length, this.#at)
  }
}
