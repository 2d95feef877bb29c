import type { Host, Tag } from './hosts.ts'

type Searched = Pick<Host, 'label' | 'address' | 'tagIds' | 'config'>
type TagNames = ReadonlyMap<string, Pick<Tag, 'name'>>

const LINE_FEED = 0x0a
const ZERO = 0x30
/** Each letter is a bit of an integer. */
const ABBREVIATION_MAX = 31
/** Between a match at the start of a word in the host's own text and one in the middle. */
const TAG_SCORE = 0.7

/**
 * Finds the hosts whose label, address, own user name or tags contain every typed word, best match first. Only if there
 * are none, the words are treated as abbreviations, such as "wp12" for "web-prod-0012".
 */
export function searchHosts<Item extends Searched>(query: string, hosts: readonly Item[], tags: TagNames): Item[] {
  const words = lowerCase(query)
    .split(/\s+/)
    .filter(Boolean)
    .sort((a, b) => b.length - a.length)
  // Built even without a word, so that the first key press finds it in the cache.
  const texts = textsOf(hosts)
  if (words.length === 0) return [...hosts]
  for (const scoresOf of [placesOf, abbreviationsOf]) {
    // A host's score is that of its worst word. Excluded hosts are not checked again, so the longest word comes first.
    const scores = new Float32Array(hosts.length).fill(1)
    for (const word of words) lower(scores, scoresOf(texts, word), hosts, tagsWith(word, tags))
    const found = bestFirst(hosts, scores)
    if (found.length > 0) return found
  }
  return []
}

/** Returns the score of a host, from 0 to 1. Must be called for the hosts in their order. */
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

/** Groups the hosts by score instead of sorting them, because there are only a few different scores. */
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

/** The text of all hosts in one string, because searching one long string is far faster than many short ones. */
interface Texts {
  text: string
  /** The position of the line break before each host's text, and of the one after the last. */
  starts: Int32Array
}

const known = new WeakMap<readonly Searched[], Texts>()

/** Cached for each array: when a host changes, there is a new array. */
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

/** Converts to lower case without changing positions: "İ" is the only letter whose lower case is longer. */
const lowerCase = (text: string): string => text.replaceAll('İ', 'i').toLowerCase()

/** Scores a host by the position of the word in its text: best as a whole line, then at the start of one. */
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
 * Finds hosts with a line that contains the letters of the word in order, each of them following the previous one or
 * starting a word. All possible matches of a line are tracked at once: bit n stands for the word up to its letter n.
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

/** A number counts as a word that starts after its leading zeros. */
function isWordStart(text: string, at: number): boolean {
  const before = text.charCodeAt(at - 1)
  return before === ZERO || !isInWord(before) || isDigit(before) !== isDigit(text.charCodeAt(at))
}

const isDigit = (unit: number): boolean => unit >= ZERO && unit <= ZERO + 9

/** The regular expression is slow, and nearly all text is lower-case ASCII. */
const isInWord = (unit: number): boolean =>
  unit < 0x80 ? (unit >= 0x61 && unit <= 0x7a) || isDigit(unit) : /[\p{L}\p{N}]/u.test(String.fromCharCode(unit))
