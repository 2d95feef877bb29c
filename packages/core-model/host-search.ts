import type { Host, Tag } from './hosts.ts'

type Searched = Pick<Host, 'label' | 'address' | 'tagIds' | 'config'>
type TagNames = ReadonlyMap<string, Pick<Tag, 'name'>>

const LINE_FEED = 0x0a
const ZERO = 0x30
/** A letter for each bit of an integer. */
const ABBREVIATION_MAX = 31

/**
 * The hosts of which every typed word stands in the label, the address, their own user name or a tag, the best match
 * first. Only when there is none are the words taken as abbreviations, such as "wp12" for "web-prod-0012".
 */
export function searchHosts<Item extends Searched>(query: string, hosts: readonly Item[], tags: TagNames): Item[] {
  const words = lowerCase(query).split(/\s+/).filter(Boolean)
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
  for (let host = 0; host < scores.length; host++) scores[host] = Math.min(scores[host]!, others[host]!)
  return scores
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
    let text = ''
    const ends = hosts.map(({ label, address, config }) => {
      text += `\n${label}\n${address}\n${config.username ?? ''}\n`
      return text.length
    })
    texts = { text: lowerCase(text), ends }
    known.set(hosts, texts)
  }
  return texts
}

/** Every letter keeps its place: the dotted capital I is the only one whose lower case is longer. */
const lowerCase = (text: string): string => text.replaceAll('İ', 'i').toLowerCase()

/** Where the word stands in each host's part, from 0 to 1: best as a whole line, then at the start of one. */
function placesOf({ text, ends }: Texts, word: string): Float32Array {
  const scores = new Float32Array(ends.length)
  let host = 0
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    while (ends[host]! <= at) host++
    const isLineStart = text.charCodeAt(at - 1) === LINE_FEED
    const isLine = isLineStart && text.charCodeAt(at + word.length) === LINE_FEED
    const score = isLine ? 1 : isLineStart ? 0.9 : isWordStart(text, at) ? 0.8 : 0.6
    if (score > scores[host]!) scores[host] = score
  }
  return scores
}

function withTags(scores: Float32Array, hosts: readonly Searched[], tags: TagNames, word: string): Float32Array {
  const matching = new Set([...tags].filter(([, { name }]) => lowerCase(name).includes(word)).map(([id]) => id))
  if (matching.size === 0) return scores
  for (let host = 0; host < hosts.length; host++)
    if (scores[host]! < 0.7) for (const id of hosts[host]!.tagIds) if (matching.has(id)) scores[host] = 0.7
  return scores
}

/**
 * The hosts with a line in which the letters of the word follow each other, each next to the last or at the start of a
 * word. All ways to read a line are followed at once: bit n stands for the word up to its letter n.
 */
function abbreviationsOf({ text, ends }: Texts, word: string): Float32Array {
  const scores = new Float32Array(ends.length)
  if (word.length > ABBREVIATION_MAX) return scores
  const bitsOf = new Int32Array(2 ** 16)
  for (let at = 0; at < word.length; at++) bitsOf[word.charCodeAt(at)]! |= 1 << at
  const whole = 1 << (word.length - 1)
  let endedHere = 0
  let endedInLine = 0
  for (let at = 0, host = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at)
    const bits = bitsOf[unit]!
    endedHere = bits && bits & (isWordStart(text, at) ? (endedInLine << 1) | 1 : endedHere << 1)
    endedInLine = unit === LINE_FEED ? 0 : endedInLine | endedHere
    if ((endedHere & whole) === 0) continue
    while (ends[host]! <= at) host++
    scores[host] = 1
  }
  return scores
}

/** Numbers count as words, without their leading zeros. */
function isWordStart(text: string, at: number): boolean {
  const before = text.charCodeAt(at - 1)
  return before === ZERO || !isInWord(before) || isDigit(before) !== isDigit(text.charCodeAt(at))
}

const isDigit = (unit: number): boolean => unit >= ZERO && unit <= ZERO + 9

/** The pattern is slow, and nearly all that is searched is ASCII, in lower case. */
const isInWord = (unit: number): boolean =>
  unit < 0x80 ? (unit >= 0x61 && unit <= 0x7a) || isDigit(unit) : /[\p{L}\p{N}]/u.test(String.fromCharCode(unit))
