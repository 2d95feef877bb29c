/*
 * Rebuilds a body by joining ranges copied from a base with bytes carried in the patch. A cursor
 * moves through the patch, and each read checks the bounds first; the pieces are joined only after
 * the last check has passed.
 */
import { bytesEqual, concatBytes, utf8 } from '#core-model/bytes'
import { CryptoError } from '../provider.ts'
import { TEAM_STATEMENT_DECODER_CAP } from './codec.ts'

export const PATCH_MAGIC = utf8('velmarch-patch/1\n')
export const PATCH_MAX_OPS = 4096

const COPY = 0
const INSERT = 1

/** Rebuilds a statement's body from the previous one. The result must be verified like any other body. */
export function applyTeamPatch(base: Uint8Array, patch: Uint8Array, cap = TEAM_STATEMENT_DECODER_CAP): Uint8Array {
  return concatBytes(...readPatch(base, patch, cap))
}

/** The parts of the new body, as views of the base and the patch. Nothing is copied before everything is validated. */
function readPatch(base: Uint8Array, patch: Uint8Array, cap: number): Uint8Array[] {
  // The offset matters because `patch` may itself be a view into a larger buffer.
  const view = new DataView(patch.buffer, patch.byteOffset, patch.length)
  let at = 0
  const take = (length: number, reason: string): Uint8Array => {
    must(at + length <= patch.length, reason)
    at += length
    return patch.subarray(at - length, at)
  }
  const takeNumber = (): number => {
    take(4, 'truncated')
    return view.getUint32(at - 4)
  }
  const takeCopy = (): Uint8Array => {
    const start = takeNumber()
    // The sum is an ordinary number and does not wrap at 32 bits, so a start of 2 ** 32 - 1 with
    // length 2 still fails the check.
    const end = start + takeNumber()
    must(end <= base.length, 'copy past the base')
    return base.subarray(start, end)
  }

  // The shortest patch has 17 bytes of magic and two 4-byte numbers.
  const isPatch = patch.length >= 25 && bytesEqual(take(PATCH_MAGIC.length, 'truncated'), PATCH_MAGIC)
  must(isPatch, 'not velmarch-patch/1')
  must(takeNumber() === base.length, 'made for another base')
  const count = takeNumber()
  must(count <= PATCH_MAX_OPS, 'too many operations')

  const pieces: Uint8Array[] = []
  let total = 0
  // Each operation adds one piece, even an empty one, so the number of pieces counts the
  // operations.
  while (pieces.length < count) {
    const [operation] = take(1, 'truncated')
    must(operation === COPY || operation === INSERT, 'unknown operation')
    const piece = operation === COPY ? takeCopy() : take(takeNumber(), 'insert past the patch')
    pieces.push(piece)
    total += piece.length
    must(total <= cap, 'output above the decoder cap')
  }
  must(at === patch.length, 'bytes after the last operation')
  return pieces
}

function must(holds: boolean, reason: string): asserts holds {
  if (!holds) throw new CryptoError('CRYPTO_BAD_VERSION', `Team statement patch is malformed: ${reason}`)
}
