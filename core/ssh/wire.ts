/** Encoders for the strings and numbers in SSH packets, keys, certificates and agent messages. */
export function uint32(value: number): Buffer {
  const bytes = Buffer.allocUnsafe(4)
  bytes.writeUInt32BE(value)
  return bytes
}

export function sshString(value: string | Uint8Array): Buffer {
  const bytes = typeof value === 'string' ? Buffer.from(value) : value
  return Buffer.concat([uint32(bytes.length), bytes])
}

/** An unsigned integer. A leading zero keeps the high bit from being read as a sign. */
export function mpint(value: Uint8Array): Buffer {
  let start = 0
  while (start < value.length && value[start] === 0) start++
  const digits = value.subarray(start)
  return sshString(digits[0]! >= 0x80 ? Buffer.concat([Buffer.of(0), digits]) : digits)
}

/** Decodes what the functions above encode. Throws a RangeError if the bytes end too early. */
export class SshReader {
  readonly #bytes: Buffer
  position = 0

  constructor(bytes: Uint8Array) {
    this.#bytes = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  }

  get isAtEnd(): boolean {
    return this.position >= this.#bytes.length
  }

  uint32(): number {
    return this.bytes(4).readUInt32BE()
  }

  uint64(): bigint {
    return this.bytes(8).readBigUInt64BE()
  }

  string(): Buffer {
    return this.bytes(this.uint32())
  }

  text(): string {
    return this.string().toString()
  }

  /** An `mpint` without leading zeros. */
  number(): Buffer {
    const value = this.string()
    return value[0] === 0 ? value.subarray(1) : value
  }

  bytes(length: number): Buffer {
    const end = this.position + length
    if (end > this.#bytes.length) throw new RangeError('The data ends too early')
    const part = this.#bytes.subarray(this.position, end)
    this.position = end
    return part
  }
}
