import { concatBytes } from '#core-model/bytes'
import { PATCH_MAGIC, PATCH_MAX_OPS } from '#crypto/statements/patch'

/** Splits a body at its brackets, so that each piece is a row of a list, or the part of a row before its own lists. */
const PIECE = /[^[}]*[[}]|[^[}]+$/g

type Operation = { from: number; length: number } | { text: string }

/**
 * A patch that turns one statement's body into the next: it copies the pieces that both have, and contains the others.
 * Null if that needs more operations than a patch may have.
 */
export function makeTeamPatch(base: Uint8Array, next: Uint8Array): Uint8Array | null {
  const [before, after] = [latin1(base), latin1(next)]
  const places = new Map<string, number[]>()
  let at = 0
  for (const piece of before.match(PIECE) ?? []) {
    const known = places.get(piece)
    if (known) known.push(at)
    else places.set(piece, [at])
    at += piece.length
  }

  const operations: Operation[] = []
  /** The position in the base after the last copied piece. */
  let cursor = 0
  for (const piece of after.match(PIECE) ?? []) {
    const last = operations.at(-1)
    const from = before.startsWith(piece, cursor) ? cursor : nearest(places.get(piece), cursor)
    if (from === undefined) {
      if (last && 'text' in last) last.text += piece
      else operations.push({ text: piece })
      continue
    }
    if (last && 'from' in last && from === cursor) last.length += piece.length
    else operations.push({ from, length: piece.length })
    cursor = from + piece.length
  }
  if (operations.length > PATCH_MAX_OPS) return null
  return concatBytes(PATCH_MAGIC, numbers(base.length, operations.length), ...operations.map(encode))
}

/** The first position from the cursor on, since most pieces keep their order. Otherwise the first of all. */
function nearest(places: number[] | undefined, cursor: number): number | undefined {
  if (!places) return undefined
  let [low, high] = [0, places.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (places[middle]! < cursor) low = middle + 1
    else high = middle
  }
  return places[low] ?? places[0]
}

function encode(operation: Operation): Uint8Array {
  if ('from' in operation) return concatBytes(Uint8Array.of(0), numbers(operation.from, operation.length))
  return concatBytes(Uint8Array.of(1), numbers(operation.text.length), Buffer.from(operation.text, 'latin1'))
}

function numbers(...values: number[]): Uint8Array {
  const bytes = new Uint8Array(values.length * 4)
  const view = new DataView(bytes.buffer)
  for (const [index, value] of values.entries()) view.setUint32(index * 4, value)
  return bytes
}

/** Decodes each byte as one character. */
const latin1 = (bytes: Uint8Array): string =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1')
