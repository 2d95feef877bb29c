import { concatBytes } from '#core-model/bytes'
import { PATCH_MAGIC, PATCH_MAX_OPS } from '#crypto/statements/patch'

/** The text between two of these is a row, or the part of it before its lists. */
const PIECE = /[^[}]*[[}]|[^[}]+$/g

type Operation = { from: number; length: number } | { text: string }

/**
 * What makes a statement's body of the one before it: pieces that both have are copied, the others come along. Nothing
 * when that takes more operations than a patch may have.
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
  /** Where the base goes on after what was copied last. */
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

/** The first place from there on, since most of a body stays in its order; else the first of all. */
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

/** One character for each byte. */
const latin1 = (bytes: Uint8Array): string =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1')
