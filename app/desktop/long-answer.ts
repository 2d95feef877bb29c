import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageCodec, type Packed } from './page/message.ts'

const { pack } = messageCodec()

/** List entries per run: for hosts, about 3 ms of packing. */
const LIST_RUN = 1000
/** Characters per run: up to 3 ms as well, for text full of control characters. */
const TEXT_RUN = 262_144
/** Long members are looked for in the answer itself and in its direct members. */
const DEPTH = 2

/**
 * Packs an answer with a long list or text in several runs of the event loop: in one go, the listing of a large library
 * would hold up every terminal. Undefined for any other answer, and for one with byte arrays.
 */
export async function packInRuns(id: unknown, answer: unknown): Promise<Buffer[] | undefined> {
  const mark = crypto.randomUUID()
  const taken = takeLong(answer, mark, DEPTH)
  if (!taken) return undefined
  const { long, rest } = taken
  const around = pack(['answer', id, rest])
  if (around.bytes.length > 0) return undefined
  const [before = '', after = ''] = around.text.split(typeof long === 'string' ? mark : `"${mark}"`)
  const packer = new Utf16Packer()
  packer.add(before)
  for (const { text, bytes } of runsOf(long)) {
    if (bytes.length > 0) return undefined
    packer.add(text)
    await nextTurn()
  }
  return packer.end(after)
}

/** The first long member, and the value with the mark in its place. */
function takeLong(
  value: unknown,
  mark: string,
  depth: number,
): { long: unknown[] | string; rest: unknown } | undefined {
  if (depth === 0 || Object(value).constructor !== Object) return undefined
  for (const [name, member] of Object.entries(Object(value))) {
    const taken = isLongText(member)
      ? { long: member, rest: mark }
      : isLongList(member)
        ? { long: member, rest: [mark] }
        : takeLong(member, mark, depth - 1)
    if (taken) return { long: taken.long, rest: { ...Object(value), [name]: taken.rest } }
  }
  return undefined
}

const isLongText = (value: unknown): value is string => typeof value === 'string' && value.length > TEXT_RUN
const isLongList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > LIST_RUN

/**
 * The JSON between the quotes or brackets. A surrogate pair cut in two is written as escapes, which parse as one
 * character.
 */
function* runsOf(long: unknown[] | string): Generator<Packed, void, void> {
  if (typeof long === 'string')
    for (let start = 0; start < long.length; start += TEXT_RUN)
      yield { text: JSON.stringify(long.slice(start, start + TEXT_RUN)).slice(1, -1), bytes: [] }
  else
    for (let start = 0; start < long.length; start += LIST_RUN) {
      const { text, bytes } = pack(long.slice(start, start + LIST_RUN))
      yield { text: (start > 0 ? ',' : '') + text.slice('[['.length, -']]'.length), bytes }
    }
}

/** Two bytes travel as one UTF-16 unit: an odd byte waits for the next run, and a space pads the last. */
class Utf16Packer {
  readonly #runs: Buffer[] = []
  #odd = Buffer.alloc(0)

  add(text: string): void {
    const bytes = Buffer.concat([this.#odd, Buffer.from(text)])
    const end = bytes.length - (bytes.length % 2)
    this.#runs.push(bytes.subarray(0, end))
    this.#odd = bytes.subarray(end)
  }

  end(text: string): Buffer[] {
    this.add(text)
    if (this.#odd.length > 0) this.add(' ')
    return this.#runs
  }
}
