// The cost of each key for the main process, and the parsers of a host's answers, which must also finish for damaged
// input.
import { findTarget } from '#sessions/completion/analysis'
import { foregroundProbe } from '#sessions/completion/folder'
import { readHistory } from '#sessions/completion/history'
import { Inventory } from '#sessions/completion/inventory'
import { CachedValue } from '#sessions/completion/cached-value'
import { readCommandLine } from '#sessions/completion/lexer'
import { readManualPage } from '#sessions/completion/manual'
import { CompletionSession } from '#sessions/completion/session'
import { readSnippets } from '#sessions/completion/snippets'
import { random } from '../shared/random.ts'

const FUZZ_CASES = 100_000
const now = Date.now()

/**
 * The index in base 36 makes each word distinct: 0 gives `a0` and 21 gives `bl`.
 */
const words = Array.from({ length: 5000 }, (_, index) => `${'abcdefghijklmnopqrst'[index % 20]}${index.toString(36)}`)
/**
 * Newest first, one second apart. A command comes again after 35,000 records, the least common
 * multiple of 5000 and 7000, so each one occurs two or three times.
 */
const records = Array.from({ length: 100_000 }, (_, index) => ({
  hostId: null,
  command: `${words[index % 5000]} --option ${index % 7000}`,
  executedAt: now - index * 1000,
}))
const snippets = Array.from({ length: 1000 }, (_, index) => ({
  name: `Snippet ${index}`,
  description: '',
  script: `${words[index]} run`,
  kind: undefined,
}))

/**
 * Runs one call after another, so none is measured while another is at work. With 20 calls the
 * 99th percentile is entry 19 of the sorted times, which is the slowest.
 */
async function percentile(name: string, count: number, run: (index: number) => unknown): Promise<void> {
  const times: number[] = []
  for (let index = 0; index < count; index++) {
    const start = performance.now()
    await run(index)
    times.push(performance.now() - start)
  }
  times.sort((a, b) => a - b)
  const at = (share: number) => times[Math.floor(times.length * share)]!.toFixed(2)
  console.log(`${name}: ${at(0.5)} ms in the median, ${at(0.99)} at the 99th percentile`)
}

/**
 * Stands still at the moment from which the records count back, so their age does not change
 * during the bench.
 */
const clock = () => now
const inventory = new Inventory({ clock, meta: { get: async () => undefined, set: async () => {} } }, null)
inventory.set(words)
const history = new CachedValue(() => readHistory(records, null, now), { lines: [], uses: new Map() })
const session = new CompletionSession({
  history,
  snippets: new CachedValue(async () => readSnippets(snippets), []),
  lookups: null,
  inventory,
  foreground: foregroundProbe(undefined),
  shellLine: { isOwnPrompt: true, isForProgram: false },
  charset: 'UTF-8',
  folder: '~',
})
// Awaited first, so that its work is not counted for the first key.
await session.warm()
const complete = (line: string) => session.complete({ line, cwd: null, ai: true, wait: false })
// Takes zero to three letters of a word, so a quarter of the calls complete right after `sudo `.
await percentile('a letter', 2000, (index) => complete(`sudo ${words[index]!.slice(0, index % 4)}`))
// 17 characters, 240 times, make a line of 4080.
await percentile('a letter of a long line', 500, () => complete('echo "a b" $(ls) '.repeat(240)))
await percentile('reading 100,000 commands', 20, () => readHistory(records, null, now))

const page = `NAME\n       x - y\n\nOPTIONS\n${'       -a, --all[=WHEN]\n              Do it.  Or not.\n\n'.repeat(4500)}`
await percentile(`a manual page of ${page.length >> 10} KB`, 50, () => readManualPage(page))

const pieces = [
  '"',
  "'",
  '\\',
  '$(',
  ')',
  '`',
  '<',
  '>',
  '&',
  '|',
  '#',
  ' ',
  '~',
  '--a=',
  'git ',
  '$',
  '\b',
  '\n',
  '-',
  '[',
]
for (let count = 0; count < FUZZ_CASES; count++) {
  const text = Array.from({ length: random(40) }, () => pieces[random(pieces.length)]).join('')
  const target = findTarget(text, readCommandLine(text))
  // A target may start at the very end of the line, where a new word would begin, but not beyond
  // it.
  if (target && (target.start < 0 || target.start > text.length)) throw new Error(JSON.stringify(text))
  readManualPage(`NAME\n   ${text}`)
}
console.log(`lines and pages: ${FUZZ_CASES} cases, no fault`)
// Each piece alone, 262,144 times, so `git ` gives more than a million characters. Both parsers
// together have one second, which a parser with quadratic time would far exceed.
for (const piece of pieces) {
  const start = performance.now()
  const text = piece.repeat(256 * 1024)
  readCommandLine(text)
  readManualPage(`NAME\n   x\n\n   -a${text}`)
  if (performance.now() - start > 1000) throw new Error(`Too slow for ${JSON.stringify(piece)}`)
}
