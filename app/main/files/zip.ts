import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream'
import { crc32, createDeflateRaw } from 'node:zlib'
import { errorWithText } from '#core-model/error-text'

const ZIP_MAX_ENTRIES = 65_535
/** Sizes and offsets have 32 bits. 64 MiB are reserved for the central directory. */
const ZIP_MAX_BYTES = 0xffff_ffff - 64 * 2 ** 20

const VERSION = 20
/** Flags: checksum and sizes follow the data, and the name is UTF-8. */
const FLAGS = 0x0808
/** For an archive marked as made on DOS, `unzip` decodes names as DOS text whatever the flags say. */
const MADE_ON_UNIX = 0x0300 | VERSION
/** A regular file that only its owner can read: it may have been secret on its host. */
const ATTRIBUTES = 0o100600 * 2 ** 16
const DEFLATE = 8
/** Each chunk is a round trip to the thread pool: with the default 16 KiB, these cost more than deflating. */
const CHUNK_BYTES = 256 * 1024

/** Produces a ZIP archive as a stream, so that no file is ever held in memory as a whole. */
export class ZipWriter {
  readonly #directory: Buffer[] = []
  #size = 0

  /** Includes what deflate adds to incompressible data. */
  fits(fileBytes: number): boolean {
    return this.#directory.length < ZIP_MAX_ENTRIES && this.#size + fileBytes + fileBytes / 1000 + 1024 <= ZIP_MAX_BYTES
  }

  /** One entry. Read all of it before the next one; after a failure the archive is unusable. */
  async *add(name: string, source: string, mtimeMs: number): AsyncIterable<Buffer> {
    const offset = this.#size
    const nameBytes = Buffer.from(name)
    const about = u16(VERSION, FLAGS, DEFLATE, ...dosTimeAndDate(mtimeMs))
    const lengths = u16(nameBytes.length, 0)
    yield this.#counted(Buffer.concat([u32(0x04034b50), about, u32(0, 0, 0), lengths, nameBytes]))

    const start = this.#size
    let [crc, size] = [0, 0]
    const summed = async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        crc = crc32(chunk, crc)
        size += chunk.length
        yield chunk
      }
    }
    const deflated = createDeflateRaw({ chunkSize: CHUNK_BYTES })
    // The last stage passes on a failure of any.
    pipeline(createReadStream(source, { highWaterMark: CHUNK_BYTES }), summed, deflated, () => {})
    for await (const piece of deflated) yield this.#counted(piece)
    if (this.#size > ZIP_MAX_BYTES) throw errorWithText('ZIP_TOO_LARGE')

    const sums = u32(crc, this.#size - start, size)
    yield this.#counted(Buffer.concat([u32(0x08074b50), sums]))
    const place = [u16(0, 0, 0), u32(ATTRIBUTES, offset)]
    this.#directory.push(Buffer.concat([u32(0x02014b50), u16(MADE_ON_UNIX), about, sums, lengths, ...place, nameBytes]))
  }

  /** The end of the archive: the central directory and its end record. */
  close(): Buffer {
    const count = this.#directory.length
    const directory = Buffer.concat(this.#directory)
    const end = [u32(0x06054b50), u16(0, 0, count, count), u32(directory.length, this.#size), u16(0)]
    return Buffer.concat([directory, ...end])
  }

  #counted(bytes: Buffer): Buffer {
    this.#size += bytes.length
    return bytes
  }
}

/** In local time, and limited to the years that the fields can hold. */
function dosTimeAndDate(ms: number): [number, number] {
  const [first, last] = [new Date(1980, 0, 1), new Date(2107, 11, 31, 23, 59, 59)]
  const at = new Date(Math.min(Math.max(ms, first.getTime()), last.getTime()))
  return [
    (at.getHours() << 11) | (at.getMinutes() << 5) | (at.getSeconds() >> 1),
    ((at.getFullYear() - 1980) << 9) | ((at.getMonth() + 1) << 5) | at.getDate(),
  ]
}

function u16(...values: number[]): Buffer {
  return littleEndian(2, values)
}

function u32(...values: number[]): Buffer {
  return littleEndian(4, values)
}

function littleEndian(width: number, values: number[]): Buffer {
  const bytes = Buffer.alloc(width * values.length)
  values.forEach((value, index) => bytes.writeUIntLE(value, index * width, width))
  return bytes
}
