const UUID =
  /^(?:[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}|0{8}(?:-0{4}){3}-0{12}|f{8}(?:-f{4}){3}-f{12})$/i

export function isId(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value)
}

let lastMillisecond = 0
let counter = 0

/**
 * Creates a UUID of version 7. The ids of a process sort in the order of their creation, even within a millisecond or
 * if the clock is set back, because the time is followed by a 32-bit counter.
 */
export function newId(): string {
  const random = nextRandomWords()
  const now = Date.now()
  if (now > lastMillisecond) {
    lastMillisecond = now
    // Starts with 31 random bits, so that at least as many ids fit before the counter overflows.
    counter = random[0]! >>> 1
  } else {
    counter = (counter + 1) >>> 0
    if (counter === 0) lastMillisecond++
  }
  // The counter fills the 12 bits after the version, the 14 after the variant, and the next 6.
  const time = hex(lastMillisecond, 12)
  const high = hex(0x7000 | (counter >>> 20), 4)
  const middle = hex(0x8000 | ((counter >>> 6) & 0x3fff), 4)
  const low = hex(((counter & 0x3f) << 10) | (random[1]! >>> 22), 4) + hex(random[2]!, 8)
  return `${time.slice(0, 8)}-${time.slice(8)}-${high}-${middle}-${low}`
}

/** Marks what somebody has made, in its name. Short, so that people can still read that. */
export function newMark(): string {
  return newId().slice(-12)
}

/** Random numbers for many ids at once. Requesting them one by one took a tenth of the time of a large import. */
const pool = new Uint32Array(3 * 256)
let taken = pool.length

function nextRandomWords(): Uint32Array {
  if (taken === pool.length) {
    crypto.getRandomValues(pool)
    taken = 0
  }
  return pool.subarray(taken, (taken += 3))
}

const hex = (value: number, digits: number): string => value.toString(16).padStart(digits, '0')

/** The common fields of a new record. */
export function newRecord(vaultId: string, now: number) {
  return { id: newId(), vaultId, createdAt: now, updatedAt: now }
}
