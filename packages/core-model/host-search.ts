import type { Host, Tag } from './hosts.ts'

type Searched = Pick<Host, 'label' | 'address' | 'tagIds' | 'config'>
type TagNames = ReadonlyMap<string, Pick<Tag, 'name'>>

/**
 * The hosts of which every typed word stands in the label, the address, their own user name or a tag, the best match
 * first. Only when there is none are the words taken as abbreviations, such as "wp12" for "web-prod-0012".
 */
export function searchHosts<Item extends Searched>(query: string, hosts: readonly Item[], tags: TagNames): Item[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  // Also without a word, so that the first letter typed finds it done.
  const texts = textsOf(hosts)
  if (words.length === 0) return [...hosts]
  for (const scoresOf of [placesOf, abbreviationsOf]) {
    const scores = words.map((word) => withTags(scoresOf(texts, word), hosts, tags, word)).reduce(lowerOf)
    const found = bestFirst(hosts, scores)
    if (found.length > 0) return found
  }
  return []
}

function lowerOf(scores: Float32Array, others: Float32Array): Float32Array {
  return scores.map((score, host) => Math.min(score, others[host]!))
}

/** There are only a few scores, so the hosts are dealt out to them and need no sorting. */
function bestFirst<Item>(hosts: readonly Item[], scores: Float32Array): Item[] {
  const byScore = new Map<number, Item[]>()
  for (let host = 0; host < hosts.length; host++) {
    const score = scores[host]!
    if (score === 0) continue
    const equals = byScore.get(score)
    if (equals) equals.push(hosts[host]!)
    else byScore.set(score, [hosts[host]!])
  }
  return [...byScore].sort(([a], [b]) => b - a).reduce<Item[]>((found, [, equals]) => found.concat(equals), [])
}

/** One text for all hosts, since a search in a long text is far faster than many in short ones. */
interface Texts {
  text: string
  /** Where each host's part ends. */
  ends: number[]
}

const known = new WeakMap<readonly Searched[], Texts>()

/** Worked out once for a list: when a host changes, there is another list. */
function textsOf(hosts: readonly Searched[]): Texts {
  let texts = known.get(hosts)
  if (!texts) {
    const parts = hosts.map(({ label, address, config }) =>
      `\n${label}\n${address}\n${config.username ?? ''}\n`.toLowerCase(),
    )
    let end = 0
    texts = { text: parts.join(''), ends: parts.map(({ length }) => (end += length)) }
    known.set(hosts, texts)
  }
  return texts
}

/** Where the word stands in each host's part, from 0 to 1: best as a whole line, then at the start of one. */
function placesOf({ text, ends }: Texts, word: string): Float32Array {
  const scores = new Float32Array(ends.length)
  let host = 0
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    while (ends[host]! <= at) host++
    const isLineStart = text[at - 1] === '\n'
    const score = isLineStart ? (text[at + word.length] === '\n' ? 1 : 0.9) : isWordStart(text, at) ? 0.8 : 0.6
    if (score > scores[host]!) scores[host] = score
  }
  return scores
}

function withTags(scores: Float32Array, hosts: readonly Searched[], tags: TagNames, word: string): Float32Array {
  const matching = new Set([...tags].filter(([, { name }]) => name.toLowerCase().includes(word)).map(([id]) => id))
  if (matching.size > 0)
    hosts.forEach(({ tagIds }, index) => {
      if (scores[index]! < 0.7 && tagIds.some((id) => matching.has(id))) scores[index] = 0.7
    })
  return scores
}

function abbreviationsOf({ text, ends }: Texts, word: string): Float32Array {
  const scores = new Float32Array(ends.length)
  const letters = Array.from(word)
  // Where each letter stands next. It is looked for again only once that place is passed, so a rare one costs nothing.
  const places = letters.map(() => -1)
  let host = 0
  for (let start = 0; ;) {
    let end = start
    for (let index = 0; index < letters.length; index++) {
      if (places[index]! < end) places[index] = text.indexOf(letters[index]!, end)
      if (places[index]! < 0) return scores
      end = places[index]! + 1
    }
    // No line before that of the last letter holds them all in order.
    const lineStart = text.lastIndexOf('\n', end - 1) + 1
    if (lineStart > places[0]!) {
      start = lineStart
      continue
    }
    start = text.indexOf('\n', end)
    while (ends[host]! < end) host++
    if (!isAbbreviated(text.slice(lineStart, start), letters)) continue
    scores[host] = 1
    start = ends[host]!
  }
}

/** Whether the letters of the word follow each other in the line, each next to the last or at the start of a word. */
function isAbbreviated(line: string, letters: string[]): boolean {
  // Where the letters so far can have ended, in ascending order.
  let ends = [0]
  for (const letter of letters) {
    const next: number[] = []
    for (let at = line.indexOf(letter, ends[0]); at >= 0; at = line.indexOf(letter, at + 1))
      if (ends.includes(at) || isWordStart(line, at)) next.push(at + letter.length)
    if (next.length === 0) return false
    ends = next
  }
  return true
}

/** Numbers count as words, without their leading zeros. */
function isWordStart(text: string, at: number): boolean {
  const before = text[at - 1] ?? ''
  return before === '0' || !isInWord(before) || isDigit(before) !== isDigit(text[at]!)
}

const isDigit = (unit: string): boolean => unit >= '0' && unit <= '9'

/** The pattern is slow, and nearly all that is searched is ASCII, in lower case. */
const isInWord = (unit: string): boolean =>
  unit < '\x80' ? (unit >= 'a' && unit <= 'z') || isDigit(unit) : /[\p{L}\p{N}]/u.test(unit)
