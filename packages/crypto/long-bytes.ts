// Functions for backups and snapshots of many megabytes. Processing these in one go would block every terminal, so they
// work in pieces and yield to the event loop in between.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { fromB64U, toB64U } from '#core-model/bytes'

/** A multiple of 3 and 4, so that no Base64 group is split. As JSON, a piece takes about a millisecond to parse. */
export const PIECE_BYTES = 192 * 1024

export async function joinLong(parts: readonly Uint8Array[]): Promise<Uint8Array> {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts)
    for await (const piece of piecesOf(part)) {
      joined.set(piece, at)
      at += piece.length
    }
  return joined
}

/** Like `toB64U`, but returns the text as bytes. */
export async function toLongB64U(bytes: Uint8Array): Promise<Uint8Array> {
  const text = Buffer.alloc(Math.ceil((bytes.length * 4) / 3))
  let at = 0
  for await (const piece of piecesOf(bytes)) at += text.write(toB64U(piece), at, 'latin1')
  return text
}

/** Like `fromB64U`, but takes the text as bytes. */
export async function fromLongB64U(text: Uint8Array): Promise<Uint8Array> {
  const bytes = new Uint8Array(Math.floor((text.length * 3) / 4))
  let at = 0
  for await (const piece of piecesOf(text)) {
    const decoded = fromB64U(bufferOf(piece).toString('latin1'))
    bytes.set(decoded, at)
    at += decoded.length
  }
  return bytes
}

/** Shares the memory instead of copying it. */
export const bufferOf = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)

async function* piecesOf(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += PIECE_BYTES) yield nextTurn(bytes.subarray(at, at + PIECE_BYTES))
}
