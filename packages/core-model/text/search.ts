/** The texts of many items in one string, because searching one long string is far faster than many short ones. */
export interface SearchIndex {
  text: string
  /** The position of the line break before each item's first line, and of the one after the last item. */
  starts: Int32Array
  /** The position of the line break after each item's first line, which is its name. */
  nameEnds: Int32Array
  /** What items have in common, such as a tag, with the items that have it. */
  shared: readonly { index: SearchIndex; members: readonly (readonly number[])[] }[]
}

export interface Found<Item> {
  /** Best match first, and equal ones in their order. */
  items: Item[]
  /** How well the first of them matches, by its worst word. */
  closeness: number
  /** The same, by all words together. Comparable for one query only. */
  score: number
}

/** 0 is no match, 1 an abbreviation. A word's score depends on where it is found. */
const SCORE = {
  name: { line: 14, lineStart: 12, wordStart: 10, inside: 5 },
  other: { line: 9, lineStart: 7, wordStart: 7, inside: 4 },
  shared: { wordStart: 6, inside: 2 },
  abbreviation: 1,
}
/** A whole word counts more than its beginning. */
const WHOLE_WORD = 1

/** How well the worst typed word matches, from a closeness of this on: part of a word, of a shared name, of its own. */
export const CLOSENESS = { inside: SCORE.shared.inside, shared: SCORE.shared.wordStart, own: SCORE.other.lineStart }

const LINE_FEED = 0x0a
const ZERO = 0x30
/** Each letter is a bit of an integer. */
const ABBREVIATION_MAX = 31

const MARKS = /[\u0300-\u036F]/g
const ASCII = /^[\0-\x7F]*$/
const IP_ADDRESS = /^\d+(\.\d+){3}$/
/** Letters that are one letter also in Unicode, but that people without them on the keyboard type like this. */
const PLAIN: Record<string, string> = { ß: 'ss', ø: 'o', ł: 'l', đ: 'd', ı: 'i', æ: 'ae', œ: 'oe' }

/** As it is compared: in lower case and without accents. */
export function searchable(text: string): string {
  const lower = text.toLowerCase()
  if (ASCII.test(lower)) return lower
  return lower
    .normalize('NFKD')
    .replaceAll(MARKS, '')
    .replaceAll(/[ßøłđıæœ]/g, (letter) => PLAIN[letter]!)
}

export const wordsOf = (query: string): string[] => [...new Set(searchable(query).split(/\s+/).filter(Boolean))]

/** Whether a text contains every typed word, for short lists that keep their order. */
export function matcherOf(query: string): (text: string) => boolean {
  const words = wordsOf(query)
  return (text) => {
    const comparable = searchable(text)
    return words.every((word) => comparable.includes(word))
  }
}

/** The same for long lists, whose texts are `searchable` already. */
export function filterTexts<Item extends { text: string }>(items: readonly Item[], query: string): Item[] {
  const words = wordsOf(query)
  return items.filter(({ text }) => words.every((word) => text.includes(word)))
}

/** The first line of each item is its name. */
export function indexTexts<Item>(
  items: readonly Item[],
  linesOf: (item: Item) => readonly (string | null | undefined)[],
  shared: SearchIndex['shared'] = [],
): SearchIndex {
  let text = '\n'
  const starts = new Int32Array(items.length + 1)
  const nameEnds = new Int32Array(items.length)
  items.forEach((item, at) => {
    const [name, ...others] = linesOf(item)
    text += `${searchable(name ?? '')}\n`
    nameEnds[at] = text.length - 1
    for (const other of others) if (other) text += `${searchable(other)}\n`
    starts[at + 1] = text.length - 1
  })
  return { text, starts, nameEnds, shared }
}

/**
 * Finds the items whose texts contain every typed word, in any order. Only if there are none, the words may also be
 * abbreviations of names, such as "wp12" for "web-prod-0012". An empty query finds all.
 */
export function search<Item>(query: string, items: readonly Item[], index: SearchIndex): Found<Item> {
  const words = wordsOf(query)
  if (words.length === 0) return { items: [...items], closeness: 0, score: 0 }
  const exactly = scoresOf(index, words, placesOf)
  if (exactly) {
    // Words that are also next to each other, as typed.
    const phrase = words.length > 1 ? placesOf(index, searchable(query).trim()) : undefined
    return bestFirst(items, exactly, phrase)
  }
  const roughly = scoresOf(index, words, (texts, word) => {
    const scores = placesOf(texts, word)
    addAbbreviations(texts, word, scores)
    return scores
  })
  return roughly ? bestFirst(items, roughly) : { items: [], closeness: 0, score: 0 }
}

interface Scores {
  sums: Uint16Array
  worst: Uint8Array
}

/** Undefined if no item has all words. */
function scoresOf(
  index: SearchIndex,
  words: readonly string[],
  scoreWord: (index: SearchIndex, word: string) => Uint8Array,
): Scores | undefined {
  const count = index.nameEnds.length
  const sums = new Uint16Array(count)
  const worst = new Uint8Array(count).fill(SCORE.name.line)
  for (const word of words) {
    const scores = scoreWord(index, word)
    let isFound = false
    for (let at = 0; at < count; at++) {
      const score = scores[at]!
      if (score < worst[at]!) worst[at] = score
      sums[at]! += score
      isFound ||= worst[at]! > 0
    }
    // A whole text that was pasted into a search ends here.
    if (!isFound) return undefined
  }
  return { sums, worst }
}

/** A counting sort: linear, and equal items keep their order. */
function bestFirst<Item>(items: readonly Item[], { sums, worst }: Scores, bonus?: Uint8Array): Found<Item> {
  const total = (at: number): number => (worst[at] === 0 ? 0 : sums[at]! + (bonus?.[at] ?? 0))
  const counts: number[] = []
  for (let at = 0; at < items.length; at++) counts[total(at)] = (counts[total(at)] ?? 0) + 1
  // Then the position of the next item with each score.
  const next: number[] = []
  let length = 0
  for (let score = counts.length - 1; score > 0; score--) {
    next[score] = length
    length += counts[score] ?? 0
  }
  const order = new Uint32Array(length)
  for (let at = 0; at < items.length; at++) if (total(at) > 0) order[next[total(at)]!++] = at
  const best = order[0]!
  return { items: Array.from(order, (at) => items[at]!), closeness: worst[best]!, score: total(best) }
}

/** Scores each item by the best position of the word in its texts. */
function placesOf(index: SearchIndex, word: string): Uint8Array {
  const { text, starts, nameEnds, shared } = index
  const scores = new Uint8Array(nameEnds.length)
  const isAddress = IP_ADDRESS.test(word)
  let item = 0
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    while (at > starts[item + 1]!) item++
    const place = at < nameEnds[item]! ? SCORE.name : SCORE.other
    // 10.0.0.11 is another machine than 10.0.0.1, even if it is named so.
    const isOther = isAddress && isDigit(text.charCodeAt(at + word.length))
    const score = isOther ? place.inside : scoreAt(text, at, word.length, place)
    if (score > scores[item]!) scores[item] = score
  }
  for (const { index: names, members } of shared)
    for (const [name, found] of placesOf(names, word).entries()) {
      if (found === 0) continue
      const score = found >= SCORE.other.lineStart ? SCORE.shared.wordStart : SCORE.shared.inside
      for (const member of members[name]!) if (scores[member]! < score) scores[member] = score
    }
  return scores
}

function scoreAt(text: string, at: number, length: number, score: (typeof SCORE)['name']): number {
  const isLineStart = text.charCodeAt(at - 1) === LINE_FEED
  if (!isLineStart && !isWordStart(text, at)) return score.inside
  if (isLineStart && text.charCodeAt(at + length) === LINE_FEED) return score.line
  return (isLineStart ? score.lineStart : score.wordStart) + (isWordEnd(text, at + length) ? WHOLE_WORD : 0)
}

/**
 * Finds names that contain the letters of the word in order, the first of them at the start of a word. Two letters would
 * match nearly everything, so there each also has to follow the previous one or to start a word. All possible matches of
 * a name are tracked at once: bit n stands for the word up to its letter n.
 */
function addAbbreviations({ text, starts, nameEnds }: SearchIndex, word: string, scores: Uint8Array): void {
  if (word.length > ABBREVIATION_MAX) return
  const bitsOf = new Int32Array(2 ** 16)
  for (let at = 0; at < word.length; at++) bitsOf[word.charCodeAt(at)]! |= 1 << at
  const whole = 1 << (word.length - 1)
  const maySkip = word.length > 2
  for (let item = 0; item < scores.length; item++) {
    let endedHere = 0
    let ended = 0
    for (let at = starts[item]! + 1, end = nameEnds[item]!; at < end && scores[item] === 0; at++) {
      const bits = bitsOf[text.charCodeAt(at)]!
      const isStart = bits !== 0 && isWordStart(text, at)
      endedHere = bits & (((maySkip || isStart ? ended : endedHere) << 1) | Number(isStart))
      ended |= endedHere
      if (endedHere & whole) scores[item] = SCORE.abbreviation
    }
  }
}

/** A number counts as a word that starts after its leading zeros. */
function isWordStart(text: string, at: number): boolean {
  const before = text.charCodeAt(at - 1)
  return before === ZERO || !isInWord(before) || isDigit(before) !== isDigit(text.charCodeAt(at))
}

function isWordEnd(text: string, end: number): boolean {
  const after = text.charCodeAt(end)
  return !isInWord(after) || isDigit(after) !== isDigit(text.charCodeAt(end - 1))
}

const isDigit = (unit: number): boolean => unit >= ZERO && unit <= ZERO + 9

/** The regular expression is slow, and nearly all text is lower-case ASCII. */
const isInWord = (unit: number): boolean =>
  unit < 0x80 ? (unit >= 0x61 && unit <= 0x7a) || isDigit(unit) : /[\p{L}\p{N}]/u.test(String.fromCharCode(unit))
