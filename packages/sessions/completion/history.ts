import { setImmediate } from 'node:timers/promises'
import { type CommandHistory, usesAt } from '#core-model/records/history'
import { wordsWithOwners } from './analysis.ts'
import { isWhollyShown } from './items.ts'

const MAX_LINES = 5000
/** Takes a few milliseconds. Only what older versions have left is longer. */
const RECORDS_PER_TURN = 10_000
/** Parsing them takes a few milliseconds. */
const LINES_PER_TURN = 1000

/** The commands that were run on one host. */
export interface HostHistory {
  /** Most likely first. */
  lines: readonly string[]
  /** How often each word was used with each command, weighted like the lines. */
  uses: ReadonlyMap<string, number>
}

export const NO_HISTORY: HostHistory = { lines: [], uses: new Map() }

/** Each run of a command counts; after a week it counts half. */
export async function readHistory(
  records: readonly Pick<CommandHistory, 'hostId' | 'command' | 'executedAt' | 'uses'>[],
  hostId: string | null,
  now: number,
): Promise<HostHistory> {
  const runs = new Map<string, { command: string; weight: number; last: number }>()
  for (const [index, record] of records.entries()) {
    const { hostId: ranOn, command, executedAt } = record
    if (index % RECORDS_PER_TURN === RECORDS_PER_TURN - 1) await setImmediate()
    // A time in the future would outweigh everything that the person has run.
    if (ranOn !== hostId || executedAt > now) continue
    const weight = usesAt(record, now)
    const run = runs.get(command)
    if (run) {
      run.weight += weight
      run.last = Math.max(run.last, executedAt)
    } else runs.set(command, { command, weight, last: executedAt })
  }
  const newest = runs.size > MAX_LINES ? [...runs.values()].sort((a, b) => b.last - a.last) : [...runs.values()]
  const kept = newest.slice(0, MAX_LINES).filter(({ command }) => isWhollyShown(command))
  kept.sort((a, b) => b.weight - a.weight)

  const uses = new Map<string, number>()
  for (const [index, { command, weight }] of kept.entries()) {
    if (index % LINES_PER_TURN === LINES_PER_TURN - 1) await setImmediate()
    for (const part of command.split(/[|;&()]+/)) {
      for (const { owner, value } of wordsWithOwners(part)) {
        const key = keyOf(owner, value)
        uses.set(key, (uses.get(key) ?? 0) + weight)
      }
    }
  }
  return { lines: kept.map(({ command }) => command), uses }
}

/** `owner` is the command that the word is for; see `Target`. */
export const weightIn = ({ uses }: HostHistory, owner: string, word: string): number =>
  uses.get(keyOf(owner, word)) ?? 0

const keyOf = (owner: string, word: string): string => `${owner} ${word}`

export function linesFrom({ lines }: HostHistory, typed: string, limit: number): string[] {
  const found: string[] = []
  for (const line of lines) {
    if (found.length === limit) break
    if (line.length > typed.length && line.startsWith(typed)) found.push(line)
  }
  return found
}
