/**
 * The binary form of the browser's control protocol: CBOR in which every map and array is in an envelope (a tagged
 * byte string with a 32-bit length), so that a reader can skip it unread.
 */
const ENVELOPE = [0xd8, 0x18, 0x5a]
/**
 * Three fixed bytes, then four for the length.
 */
const ENVELOPE_BYTES = 7
const [MAP, LIST, END] = [0xbf, 0x9f, 0xff]

/** A `Uint16Array` is text in UTF-16, a `Uint8Array` bytes. */
export function encodeCbor(value: unknown): Buffer {
  const writer = new Writer()
  writer.value(value)
  return writer.written()
}

/** The length of the message that begins here, or null while too little of it has come. */
export function cborLength(data: Buffer): number | null {
  // The head alone is enough, so the result may exceed `data.length`: the caller has to wait for
  // the rest before decoding.
  if (data.length < ENVELOPE_BYTES) return null
  if (ENVELOPE.some((byte, i) => data[i] !== byte)) throw new Error('Not a message of the browser')
  return ENVELOPE_BYTES + data.readUInt32BE(3)
}

export function decodeCbor(data: Buffer): unknown {
  return new Reader(data).value()
}

const FIRST_BYTES = 512

/** Writes into one buffer, which grows. A buffer for each value took three times as long. */
class Writer {
  #data = Buffer.allocUnsafe(FIRST_BYTES)
  #at = 0

  written(): Buffer {
    return this.#data.subarray(0, this.#at)
  }

  /**
   * Anything without a form of its own, such as undefined in a list, becomes null; in a map,
   * undefined members are left out instead.
   */
  value(value: unknown): void {
    if (typeof value === 'string') {
      // The head counts bytes, not characters: 'ü' has length 1 but takes two.
      const length = Buffer.byteLength(value)
      this.#head(3, length)
      this.#room(length)
      this.#at += this.#data.write(value, this.#at)
    } else if (typeof value === 'number') this.#number(value)
    else if (typeof value === 'boolean') this.#byte(value ? 0xf5 : 0xf4)
    else if (value instanceof Uint16Array) this.#bytes(value)
    else if (value instanceof Uint8Array) {
      this.#byte(0xd6)
      this.#bytes(value)
    } else if (typeof value === 'object' && value !== null) this.#envelope(value)
    else this.#byte(0xf6)
  }

  #envelope(value: object): void {
    for (const byte of ENVELOPE) this.#byte(byte)
    this.#room(4)
    // The length is known only after the content, so its four bytes are skipped now and filled in
    // at the end. `start` is an offset and stays valid when the buffer is replaced by a larger
    // one.
    const start = (this.#at += 4)
    if (Array.isArray(value)) {
      this.#byte(LIST)
      for (const item of value) this.value(item)
    } else {
      this.#byte(MAP)
      for (const [key, member] of Object.entries(value))
        if (member !== undefined) {
          this.value(key)
          this.value(member)
        }
    }
    this.#byte(END)
    this.#data.writeUInt32BE(this.#at - start, start - 4)
  }

  #number(value: number): void {
    // A negative integer is stored as -1 - value, so -25 becomes 24. Larger integers and fractions
    // take the eight bytes of a double.
    if (Number.isInteger(value) && Math.abs(value) < 2 ** 31)
      return value < 0 ? this.#head(1, -1 - value) : this.#head(0, value)
    this.#byte(0xfb)
    this.#room(8)
    this.#at = this.#data.writeDoubleBE(value, this.#at)
  }

  #bytes({ buffer, byteOffset, byteLength }: Uint8Array | Uint16Array): void {
    this.#head(2, byteLength)
    this.#room(byteLength)
    // The view may begin in the middle of its memory, hence the offset. Text in UTF-16 is copied
    // as it lies there, and the reader expects the low byte first.
    this.#data.set(new Uint8Array(buffer, byteOffset, byteLength), this.#at)
    this.#at += byteLength
  }

  #head(type: number, length: number): void {
    // The top three bits hold the type, the rest a small length or 26, which announces four more
    // bytes. Text of 5 bytes begins with 0x65, text of 200 with 0x7a 00 00 00 c8.
    if (length < 24) return this.#byte((type << 5) | length)
    this.#byte((type << 5) | 26)
    this.#room(4)
    this.#at = this.#data.writeUInt32BE(length, this.#at)
  }

  #byte(byte: number): void {
    this.#room(1)
    this.#data[this.#at++] = byte
  }

  #room(length: number): void {
    if (this.#at + length <= this.#data.length) return
    // At least doubling keeps copies rare. With 500 bytes written and 3000 to come, the new size
    // is 500 + 3000 + 512 = 4012.
    const larger = Buffer.allocUnsafe(Math.max(2 * this.#data.length, this.#at + length + FIRST_BYTES))
    this.#data.copy(larger, 0, 0, this.#at)
    this.#data = larger
  }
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
    // Reading this moves past the length, so the strings below start at `#at`. For a tag it is the
    // tag's own number.
    const number = this.#number(first & 31)
    switch (first >> 5) {
      case 0:
        return number
      case 1:
        return -1 - number
      case 2:
        return this.#data.toString('utf16le', this.#at, (this.#at += number))
      case 3:
        return this.#data.toString('utf8', this.#at, (this.#at += number))
      default: {
        // A tag: 24 begins an envelope, 22 marks bytes. Either is followed by a byte string.
        const length = this.#number(this.#byte() & 31)
        // An envelope's length is read only to get past it; the map or list inside ends at its own
        // end byte.
        return number === 24 ? this.value() : this.#bytes(length)
      }
    }
  }

  #map(): Record<string, unknown> {
    const map: Record<string, unknown> = {}
    // The key is read before its member, as assignment evaluates the left side first. Past the end
    // of the data the comparison still holds, and `value` then throws instead of looping forever.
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
    // Sizes 24 to 27 stand for 1, 2, 4 and 8 bytes that follow.
    const length = 2 ** (size - 24)
    if (length === 8) return Number(this.#bytes(8).readBigUInt64BE())
    let number = 0
    // Multiplied, not shifted: a shift would turn 0x80000000 negative.
    for (let i = 0; i < length; i++) number = number * 256 + this.#byte()
    return number
  }

  #byte(): number {
    const byte = this.#data[this.#at++]
    if (byte === undefined) throw new RangeError('The message ends within a value')
    return byte
  }

  #bytes(length: number): Buffer {
    this.#at += length
    // A view of the message, not a copy: whoever overwrites the message's buffer also changes the
    // decoded bytes.
    return this.#data.subarray(this.#at - length, this.#at)
  }
}
