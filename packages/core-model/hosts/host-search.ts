import type { Host, Tag } from './hosts.ts'

type Searched = Pick<Host, 'vaultId' | 'label' | 'address' | 'tagIds' | 'config'>
type TagNames = ReadonlyMap<string, Pick<Tag, 'vaultId' | 'name'>>

const LINE_FEED = 0x0a
const ZERO = 0x30
/** Each letter is a bit of an integer. */
const ABBREVIATION_MAX = 31
/** How well a word matches: best a whole line of the host's text, worst the middle of a word. 0 is no match. */
const SCORE = { line: 5, lineStart: 4, wordStart: 3, tag: 2, inside: 1 }

/**
 * Finds the hosts whose label, address, own user name or tags contain every typed word, best match first. Only if there
 * are none, the words are treated as abbreviations, such as "wp12" for "web-prod-0012".
 *
 * With ranks, one for each host and ascending, the hosts stay in their order, and how well one matches decides only
 * among those of equal rank.
 */
export function searchHosts<Item extends Searched>(
  query: string,
  hosts: readonly Item[],
  tags: TagNames,
  ranks?: Int32Array,
): Item[] {
  const words = lowerCase(query).split(/\s+/).filter(Boolean)
  // Built even without a word, so that the first key press finds it in the cache.
  const texts = textsOf(hosts)
  if (words.length === 0) return [...hosts]
  for (const scoresOf of [placesOf, abbreviationsOf]) {
    const [scores, ...others] = words.map((word) => withTags(scoresOf(texts, word), texts, tagsWith(word, tags)))
    // A host's score is that of its worst word.
    for (const other of others)
      for (let host = 0; host < hosts.length; host++) if (other[host]! < scores![host]!) scores![host] = other[host]!
    const found = bestFirst(hosts, scores!, ranks)
    if (found.length > 0) return found
  }
  return []
}

function withTags(scores: Uint8Array, { tagged }: Texts, tags: readonly string[]): Uint8Array {
  for (const tag of tags)
    for (const host of tagged.get(tag) ?? []) if (scores[host]! < SCORE.tag) scores[host] = SCORE.tag
  return scores
}

const tagsWith = (word: string, tags: TagNames): string[] =>
  [...tags].filter(([, { name }]) => lowerCase(name).includes(word)).map(([id, tag]) => tagIn(tag, id))

/** A host has only the tags of its own vault. */
const tagIn = ({ vaultId }: Pick<Tag, 'vaultId'>, id: string): string => `${vaultId} ${id}`

/** One pass for each score is faster than sorting. */
function bestFirst<Item>(hosts: readonly Item[], scores: Uint8Array, ranks?: Int32Array): Item[] {
  const found: Item[] = []
  for (let start = 0, end = 0; start < hosts.length; start = end) {
    while (end < hosts.length && (!ranks || ranks[end] === ranks[start])) end++
    const isSingle = end === start + 1
    for (let score = isSingle ? scores[start]! : SCORE.line; score > 0; score--)
      for (let host = start; host < end; host++) if (scores[host] === score) found.push(hosts[host]!)
  }
  return found
}

/** The text of all hosts in one string, because searching one long string is far faster than many short ones. */
interface Texts {
  text: string
  /** The position of the line break before each host's text, and of the one after the last. */
  starts: Int32Array
  /** The hosts with each tag, by `tagIn`. */
  tagged: Map<string, number[]>
}

const known = new WeakMap<readonly Searched[], Texts>()

/** Cached for each array: when a host changes, there is a new array. */
function textsOf(hosts: readonly Searched[]): Texts {
  let texts = known.get(hosts)
  if (!texts) {
    let text = '\n'
    const starts = new Int32Array(hosts.length + 1)
    const tagged = new Map<string, number[]>()
    hosts.forEach((item, host) => {
      const { label, address, config, tagIds } = item
      text += `${label}\n${address}\n${config.username ?? ''}\n`
      starts[host + 1] = text.length - 1
      for (const tag of tagIds.map((id) => tagIn(item, id))) {
        if (!tagged.has(tag)) tagged.set(tag, [])
        tagged.get(tag)!.push(host)
      }
    })
    texts = { text: lowerCase(text), starts, tagged }
    known.set(hosts, texts)
  }
  return texts
}

/** Converts to lower case without changing positions: "İ" is the only letter whose lower case is longer. */
const lowerCase = (text: string): string => text.replaceAll('İ', 'i').toLowerCase()

/** Scores each host by the position of the word in its text. */
function placesOf({ text, starts }: Texts, word: string): Uint8Array {
  const scores = new Uint8Array(starts.length - 1)
  let host = 0
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    while (at > starts[host + 1]!) host++
    scores[host] = Math.max(scores[host]!, scoreAt(text, at, word.length))
  }
  return scores
}

function scoreAt(text: string, at: number, length: number): number {
  if (text.charCodeAt(at - 1) !== LINE_FEED) return isWordStart(text, at) ? SCORE.wordStart : SCORE.inside
  return text.charCodeAt(at + length) === LINE_FEED ? SCORE.line : SCORE.lineStart
}

/**
 * Finds hosts with a line that contains the letters of the word in order, each of them following the previous one or
 * starting a word. All possible matches of a line are tracked at once: bit n stands for the word up to its letter n.
 */
function abbreviationsOf({ text, starts }: Texts, word: string): Uint8Array {
  const scores = new Uint8Array(starts.length - 1)
  if (word.length > ABBREVIATION_MAX) return scores
  const bitsOf = new Int32Array(2 ** 16)
  for (let at = 0; at < word.length; at++) bitsOf[word.charCodeAt(at)]! |= 1 << at
  const whole = 1 << (word.length - 1)
  for (let host = 0; host < scores.length; host++) {
    let endedHere = 0
    let endedInLine = 0
    for (let at = starts[host]!, end = starts[host + 1]!; at < end && scores[host] === 0; at++) {
      const unit = text.charCodeAt(at)
      const bits = bitsOf[unit]!
      endedHere = bits && bits & (isWordStart(text, at) ? (endedInLine << 1) | 1 : endedHere << 1)
      endedInLine = unit === LINE_FEED ? 0 : endedInLine | endedHere
      if (endedHere & whole) scores[host] = SCORE.line
    }
  }
  return scores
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
