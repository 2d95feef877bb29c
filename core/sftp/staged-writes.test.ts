import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { type Staging, StagedWrites } from './staged-writes.ts'

const PIECE = Buffer.alloc(10)

/** Lets pieces reach a staging file when the test says so. Records what the first channel is asked. */
function start(
  copy = (): Promise<void> => Promise.resolve(),
  opening = (staging: Staging) => Promise.resolve(staging),
) {
  const asked: string[] = []
  const arrivals: PromiseWithResolvers<void>[] = []
  const staging: Staging = {
    write: () => arrivals[arrivals.push(Promise.withResolvers()) - 1]!.promise,
    copy: (_, position) => {
      asked.push(`copy ${position}`)
      return copy()
    },
  }
  const write = async (position: number): Promise<void> => void asked.push(`write ${position}`)
  const writes = new StagedWrites(write, () => opening(staging), PIECE.length)
  /** Writes a piece, and lets the trials end. */
  const begin = async (wantsExtra: boolean): Promise<void> => {
    await writes.write(0, PIECE, wantsExtra)
    await nextTurn()
    for (const { resolve } of arrivals.splice(0)) resolve()
    await nextTurn()
  }
  return { asked, arrivals, writes, begin }
}

test('pieces take effect in order, whichever channel is faster, and also if one does not arrive', async () => {
  const { asked, arrivals, writes, begin } = start()
  await begin(true)
  expect(asked.splice(0)).toEqual(['write 0', 'copy 0', 'copy 0'])
  const written = [10, 20, 30, 40, 50].map((position) => writes.write(position, PIECE, true))
  arrivals[3]!.resolve()
  arrivals[2]!.resolve()
  arrivals[1]!.reject(new Error('The channel is closed'))
  await nextTurn()
  expect(asked).toEqual([])
  arrivals[0]!.resolve()
  await Promise.all(written)
  expect(asked).toEqual(['copy 10', 'write 20', 'write 30', 'copy 40', 'copy 50'])
})

const refuse = (): Promise<never> => Promise.reject(new Error('Refused'))

test.each([
  ['it is fast enough', false, undefined, undefined, []],
  ['the server opens no other', true, undefined, refuse, []],
  ['the server offers to copy, but cannot', true, refuse, undefined, ['copy 0', 'copy 0']],
])('the first channel carries everything if %s', async (_, wantsExtra, copy, opening, tried) => {
  const { asked, writes, begin } = start(copy, opening)
  await begin(wantsExtra)
  await Promise.all([writes.write(10, PIECE, wantsExtra), writes.write(20, PIECE, wantsExtra)])
  expect(asked).toEqual(['write 0', ...tried, 'write 10', 'write 20'])
})
