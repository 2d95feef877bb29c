import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageCodec } from './page/message.ts'

const { pack } = messageCodec()

/** Of hosts, some 3 ms of packing. */
const RUN_LENGTH = 1000
/** The answer's own members, and those of a record in it. */
const DEPTH = 2

/**
 * The text of an answer that has a long list in it, packed a run at a time: in one go, the listing of a large
 * library holds up every terminal. Gives nothing for any other answer, nor for one that holds byte arrays.
 */
export async function packInRuns(id: unknown, answer: unknown): Promise<Buffer[] | undefined> {
  const mark = randomUUID()
  const taken = takeLongList(answer, mark, DEPTH)
  if (!taken) return undefined
  const { list, rest } = taken
  const around = pack(['answer', id, rest])
  if (around.bytes.length > 0) return undefined
  const runs = []
  for (let start = 0; start < list.length; start += RUN_LENGTH) {
    await nextTurn()
    const { text, bytes } = pack(list.slice(start, start + RUN_LENGTH))
    if (bytes.length > 0) return undefined
    runs.push(wholeLetters((start > 0 ? ',' : '') + text.slice('[['.length, -']]'.length)))
  }
  const [before = '', after = ''] = around.text.split(`"${mark}"`)
  return [wholeLetters(before), ...runs, wholeLetters(after)]
}

/** The first long list, and the value with a list of the mark alone in its place. */
function takeLongList(value: unknown, mark: string, depth: number): { list: unknown[]; rest: unknown } | undefined {
  if (depth === 0 || Object(value).constructor !== Object) return undefined
  for (const [name, member] of Object.entries(Object(value))) {
    const taken = isLong(member) ? { list: member, rest: [mark] } : takeLongList(member, mark, depth - 1)
    if (taken) return { list: taken.list, rest: { ...Object(value), [name]: taken.rest } }
  }
  return undefined
}

const isLong = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > RUN_LENGTH

/** Bytes travel two in a letter. JSON does not mind a blank between its values. */
const wholeLetters = (text: string): Buffer => Buffer.from(Buffer.byteLength(text) % 2 === 0 ? text : `${text} `)
