import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageCodec } from './page/message.ts'

const { pack } = messageCodec()

/** Of hosts, some 3 ms of packing. */
const RUN_LENGTH = 1000

/**
 * The text of an answer that has a long list as a member, packed a run at a time: in one go, the listing of a large
 * library holds up every terminal. Gives nothing for any other answer, nor for one that holds byte arrays.
 */
export async function packInRuns(id: unknown, answer: unknown): Promise<Buffer[] | undefined> {
  if (Object(answer).constructor !== Object) return undefined
  const [name, list] = Object.entries(Object(answer)).find(([, value]) => isLong(value)) ?? []
  if (name === undefined || !isLong(list)) return undefined
  const mark = randomUUID()
  const around = pack(['answer', id, { ...Object(answer), [name]: [mark] }])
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

const isLong = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > RUN_LENGTH

/** Bytes travel two in a letter. JSON does not mind a blank between its values. */
const wholeLetters = (text: string): Buffer => Buffer.from(Buffer.byteLength(text) % 2 === 0 ? text : `${text} `)
