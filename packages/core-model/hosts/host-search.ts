import type { Host, Tag } from './hosts.ts'

type Searched = Pick<Host, 'label' | 'address' | 'tagIds' | 'config'>
type TagNames = ReadonlyMap<string, Pick<Tag, 'name'>>

const LINE_FEED = 0x0a
const ZERO = 0x30
/** A letter for each bit of an integer. */
const ABBREVIATION_MAX = 31
/** Below the start of a word in the host's own text, above its middle. */
const TAG_SCORE = 0.7

/**
 * The hosts of which every typed word stands in the label, the address, their own user name or a tag, the best match
 * first. Only when there is none are the words taken as abbreviations, such as "wp12" for "web-prod-0012".
 */
export function searchHosts<Item extends Searched>(query: string, hosts: readonly Item[], tags: TagNames): Item[] {
  const words = lowerCase(query)
    .split(/\s+/)
    .filter(Boolean)
    .sort((a, b) => b.length - a.length)
  // Also without a word, so that the first letter typed finds it done.
  const texts = textsOf(hosts)
  if (words.length === 0) return [...hosts]
  for (const scoresOf of [placesOf, abbreviationsOf]) {
    // A host is as good as its worst word. One that is out is not looked at again, so the longest word goes first.
    const scores = new Float32Array(hosts.length).fill(1)
    for (const word of words) lower(scores, scoresOf(texts, word), hosts, tagsWith(word, tags))
    const found = bestFirst(hosts, scores)
    if (found.length > 0) return found
  }
  return []
}

/** From 0 to 1. It is asked for the hosts in their order. */
type ScoreOf = (host: number) => number

function lower(scores: Float32Array, scoreOf: ScoreOf, hosts: readonly Searched[], tagIds: ReadonlySet<string>): void {
  const isWanted = (id: string) => tagIds.has(id)
  for (let host = 0; host < scores.length; host++) {
    if (scores[host] === 0) continue
    const score = scoreOf(host)
    const isTagged = score < TAG_SCORE && tagIds.size > 0 && hosts[host]!.tagIds.some(isWanted)
    scores[host] = Math.min(scores[host]!, isTagged ? TAG_SCORE : score)
  }
}

function tagsWith(word: string, tags: TagNames): Set<string> {
  return new Set([...tags].filter(([, { name }]) => lowerCase(name).includes(word)).map(([id]) => id))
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
  /** The line feed before each host's part, and the one after the last. */
  starts: Int32Array
}

const known = new WeakMap<readonly Searched[], Texts>()

/** Worked out once for a list: when a host changes, there is another list. */
function textsOf(hosts: readonly Searched[]): Texts {
  let texts = known.get(hosts)
  if (!texts) {
    let text = '\n'
    const starts = new Int32Array(hosts.length + 1)
    hosts.forEach(({ label, address, config }, host) => {
      text += `${label}\n${address}\n${config.username ?? ''}\n`
      starts[host + 1] = text.length - 1
    })
    texts = { text: lowerCase(text), starts }
    known.set(hosts, texts)
  }
  return texts
}

/** Every letter keeps its place: the dotted capital I is the only one whose lower case is longer. */
const lowerCase = (text: string): string => text.replaceAll('İ', 'i').toLowerCase()

/** By where the word stands in the host's part: best as a whole line, then at the start of one. */
function placesOf({ text, starts }: Texts, word: string): ScoreOf {
  let at = 0
  return (host) => {
    if (at >= 0 && at <= starts[host]!) at = text.indexOf(word, starts[host])
    let best = 0
    for (; at >= 0 && at < starts[host + 1]!; at = text.indexOf(word, at + 1)) {
      const isLineStart = text.charCodeAt(at - 1) === LINE_FEED
      const isLine = isLineStart && text.charCodeAt(at + word.length) === LINE_FEED
      best = Math.max(best, isLine ? 1 : isLineStart ? 0.9 : isWordStart(text, at) ? 0.8 : 0.6)
    }
    return best
  }
}

/**
 * The hosts with a line in which the letters of the word follow each other, each next to the last or at the start of a
 * word. All ways to read a line are followed at once: bit n stands for the word up to its letter n.
 */
function abbreviationsOf({ text, starts }: Texts, word: string): ScoreOf {
  if (word.length > ABBREVIATION_MAX) return () => 0
  const bitsOf = new Int32Array(2 ** 16)
  for (let at = 0; at < word.length; at++) bitsOf[word.charCodeAt(at)]! |= 1 << at
  const whole = 1 << (word.length - 1)
  return (host) => {
    let endedHere = 0
    let endedInLine = 0
    for (let at = starts[host]!, end = starts[host + 1]!; at < end; at++) {
      const unit = text.charCodeAt(at)
      const bits = bitsOf[unit]!
      endedHere = bits && bits & (isWordStart(text, at) ? (endedInLine << 1) | 1 : endedHere << 1)
      endedInLine = unit === LINE_FEED ? 0 : endedInLine | endedHere
      if (endedHere & whole) return 1
    }
    return 0
  }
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
