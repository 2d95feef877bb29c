import type { Child, Facts } from '../files/file-system.ts'
import { pathText } from '../files/names.ts'
import type { SshReader } from '../ssh/wire.ts'

// Version 3 of SFTP, which all servers support.

export const VERSION = 3

export const Request = {
  INIT: 1,
  OPEN: 3,
  CLOSE: 4,
  READ: 5,
  WRITE: 6,
  LSTAT: 7,
  FSTAT: 8,
  SETSTAT: 9,
  FSETSTAT: 10,
  OPENDIR: 11,
  READDIR: 12,
  REMOVE: 13,
  MKDIR: 14,
  RMDIR: 15,
  REALPATH: 16,
  STAT: 17,
  RENAME: 18,
  READLINK: 19,
  SYMLINK: 20,
  EXTENDED: 200,
} as const

export const ResponseType = {
  VERSION: 2,
  STATUS: 101,
  HANDLE: 102,
  DATA: 103,
  NAME: 104,
  ATTRS: 105,
  EXTENDED: 201,
} as const
export const Status = { OK: 0, END: 1, NO_SUCH_FILE: 2, PERMISSION_DENIED: 3, BAD_MESSAGE: 5, UNSUPPORTED: 8 } as const
/** The flags that say which attributes follow. */
export const AttributeFlag = { SIZE: 1, OWNER: 2, MODE: 4, TIMES: 8, MORE: 0x80000000 } as const

/** Four times the largest packet of OpenSSH. Text printed by a login script would read as a far larger length. */
const LARGEST_PACKET = 1024 * 1024

/** A number takes four bytes, a bigint eight; bytes are sent as a string with its length. */
export type Field = number | bigint | Buffer

/** `following` is the number of bytes that belong to the packet but are written separately, to avoid a copy. */
export function packet(type: number, fields: readonly Field[], following = 0): Buffer {
  const sizeOf = (field: Field): number =>
    typeof field === 'number' ? 4 : typeof field === 'bigint' ? 8 : 4 + field.length
  const bytes = Buffer.allocUnsafe(fields.reduce<number>((sum, field) => sum + sizeOf(field), 5))
  let at = bytes.writeUInt8(type, bytes.writeUInt32BE(bytes.length - 4 + following))
  for (const field of fields) {
    if (typeof field === 'number') at = bytes.writeUInt32BE(field, at)
    else if (typeof field === 'bigint') at = bytes.writeBigUInt64BE(field, at)
    else at += 4 + field.copy(bytes, bytes.writeUInt32BE(field.length, at))
  }
  return bytes
}

/** Returns a function that takes the chunks of a channel. It throws if they cannot be SFTP packets. */
export function packetSplitter(onPacket: (packet: Buffer) => void): (chunk: Buffer) => void {
  let pieces: Buffer[] = []
  let gathered = 0
  let needed = 4
  return (chunk) => {
    pieces.push(chunk)
    gathered += chunk.length
    if (gathered < needed) return
    let bytes = pieces.length === 1 ? chunk : Buffer.concat(pieces)
    for (;;) {
      needed = 4 + (bytes.length < 4 ? 0 : bytes.readUInt32BE())
      if (needed > LARGEST_PACKET) throw new RangeError('The packet is too long')
      if (bytes.length < needed) break
      onPacket(bytes.subarray(4, needed))
      bytes = bytes.subarray(needed)
    }
    pieces = bytes.length > 0 ? [bytes] : []
    gathered = bytes.length
  }
}

export function readFacts(reader: SshReader): Facts {
  const has = reader.uint32()
  const size = has & AttributeFlag.SIZE ? Math.min(Number(reader.uint64()), Number.MAX_SAFE_INTEGER) : 0
  const owner = has & AttributeFlag.OWNER ? { uid: reader.uint32(), gid: reader.uint32() } : {}
  const mode = has & AttributeFlag.MODE ? reader.uint32() : 0
  // The access time comes first.
  const mtime = has & AttributeFlag.TIMES ? reader.bytes(8).readUInt32BE(4) * 1000 : 0
  for (let strings = has & AttributeFlag.MORE ? 2 * reader.uint32() : 0; strings > 0; strings--) reader.string()
  return { size, mode, mtime, ...owner }
}

/** Parses the entries of a folder. Invalid names, which could lead a copy out of its destination, are left out. */
export function readChildren(reader: SshReader): Child[] {
  const children: Child[] = []
  for (let count = reader.uint32(); count > 0; count--) {
    const name = pathText(reader.string())
    // The entry as `ls -l` prints it: a "+" after the mode stands for an access list, and the number for its names.
    const hasMore = /^\S{10}(?:[+@]|[. ] *(?![01] )\d+ )/.test(reader.string().toString('latin1', 0, 20))
    const facts = readFacts(reader)
    if (!/^\.{0,2}$|[/\0]/.test(name)) children.push({ name, facts, hasMore })
  }
  return children
}
