import type { Host, Tag } from './hosts.ts'

type Searched = Pick<Host, 'label' | 'address' | 'tagIds' | 'config'>
type TagNames = ReadonlyMap<string, Pick<Tag, 'name'>>

/**
 * The hosts of which every typed word stands in the label, the address, their own user name or a tag, the best match
 * first. Only when there is none are the words taken as abbreviations, such as "wp12" for "web-prod-0012".
 */
export function searchHosts<Item extends Searched>(query: string, hosts: readonly Item[], tags: TagNames): Item[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (words.length === 0) return [...hosts]
  for (const scoresOf of [placesOf, abbreviationsOf]) {
    const scores = words.map((word) => withTags(scoresOf(textsOf(hosts), word), hosts, tags, word)).reduce(lowerOf)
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
  const byScore = Map.groupBy(hosts, (_, host) => scores[host]!)
  byScore.delete(0)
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
  return new Float32Array(ends.length).map((_, host) => {
    const part = text.slice(ends[host - 1] ?? 0, ends[host])
    return Number(holdsInOrder(part, word) && part.split('\n').some((line) => isAbbreviated(line, word)))
  })
}

function holdsInOrder(text: string, word: string): boolean {
  let end = 0
  for (let index = 0; index < word.length; index++) {
    end = text.indexOf(word[index]!, end) + 1
    if (end === 0) return false
  }
  return true
}

/** Whether the letters of the word follow each other in the line, each next to the last or at the start of a word. */
function isAbbreviated(line: string, word: string): boolean {
  // Where the letters so far can have ended, in ascending order.
  let ends = new Set([0])
  for (const letter of word) {
    const [first = 0] = ends
    const next = new Set<number>()
    for (let at = line.indexOf(letter, first); at >= 0; at = line.indexOf(letter, at + 1))
      if (ends.has(at) || isWordStart(line, at)) next.add(at + letter.length)
    if (next.size === 0) return false
    ends = next
  }
  return true
}

/** Numbers count as words, without their leading zeros. */
function isWordStart(text: string, at: number): boolean {
  const [before = '', first = ''] = [text[at - 1], text[at]]
  return !/[\p{L}\p{N}]/u.test(before) || before === '0' || /\d/.test(before) !== /\d/.test(first)
}
