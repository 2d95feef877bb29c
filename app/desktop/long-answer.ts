/** List entries per piece: for hosts, about 3 ms of packing, and less of unpacking in the page. */
const LIST_PIECE = 1000
/** Characters per piece: up to 3 ms as well, for text full of control characters. */
const TEXT_PIECE = 262_144
/** Long members are looked for in the answer itself and in its direct members. */
const DEPTH = 2

interface LongAnswer {
  /** The answer without its long member. */
  rest: unknown
  /** The names that lead to that member. */
  place: string[]
  pieces: (unknown[] | string)[]
}

/** Cuts the first long list or text out of an answer, into pieces. Undefined if it has none. */
export function takeLong(answer: unknown, depth = DEPTH): LongAnswer | undefined {
  if (depth === 0 || Object(answer).constructor !== Object) return undefined
  for (const [name, member] of Object.entries(Object(answer))) {
    const pieces = piecesOf(member)
    const taken = pieces.length > 1 ? { rest: null, place: [], pieces } : takeLong(member, depth - 1)
    if (taken) return { ...taken, rest: { ...Object(answer), [name]: taken.rest }, place: [name, ...taken.place] }
  }
  return undefined
}

function piecesOf(value: unknown): (unknown[] | string)[] {
  const pieces = []
  if (typeof value === 'string')
    for (let at = 0; at < value.length; at += TEXT_PIECE) pieces.push(value.slice(at, at + TEXT_PIECE))
  else if (Array.isArray(value))
    for (let at = 0; at < value.length; at += LIST_PIECE) pieces.push(value.slice(at, at + LIST_PIECE))
  return pieces
}
