import type { CompletionKindView, CompletionResultView } from '#contract/ipc/views/sessions'
import { missingCharacter } from '#core-model/terminal/charsets'
import { cutText } from '#core-model/text/cut-text'
import { shellWord } from '#core-model/text/shell-quoting'
import { hasUnsafeChars, withoutUnsafeChars } from '#core-model/text/unsafe-text'

export type CompletionItem = CompletionResultView['items'][number]

/** A candidate for the word. */
export interface Suggestion {
  name: string
  description?: string | undefined
  detail?: CompletionItem['detail']
}

export const MAX_ITEMS = 50
const MAX_LINE_CHARS = 4096
const MAX_DESCRIPTION_CHARS = 200
/** Six rows of the list, which shows at least that many at once. */
const MAX_SHOWN_CHARS = 300

/**
 * The candidates that begin with the typed text, best first: those in the typed case, then those used before, then in
 * the given order. Returns no more than can be shown.
 */
export function bestMatches<Value extends Suggestion | string>(
  values: Iterable<Value>,
  typed: string,
  weightOf: (name: string) => number,
): Value[] {
  // Compares without copying a part of each name, which made most of the garbage while somebody typed.
  const beginsWithTyped = new RegExp(`^${RegExp.escape(typed)}`, 'i')
  const best: Match<Value>[] = []
  for (const value of values) {
    const name = typeof value === 'string' ? value : value.name
    if (!beginsWithTyped.test(name)) continue
    const match = { value, isExact: name.startsWith(typed), weight: weightOf(name) }
    // Sorting all commands of a host for each letter would take too long.
    const place = best.findLastIndex((other) => !isBetter(match, other)) + 1
    if (place === MAX_ITEMS) continue
    best.splice(place, 0, match)
    if (best.length > MAX_ITEMS) best.pop()
  }
  return best.map(({ value }) => value)
}

interface Match<Value> {
  value: Value
  isExact: boolean
  weight: number
}

const isBetter = (one: Match<unknown>, other: Match<unknown>): boolean =>
  one.isExact === other.isExact ? one.weight > other.weight : one.isExact

/** Quotes a file for a command. The "~/" of the home folder must stay outside the quotes. */
export function fileWord(path: string, isHome: boolean): string {
  if (isHome) return path.length > 2 ? `~/${shellWord(path.slice(2))}` : path
  return shellWord(path.startsWith('-') ? `./${path}` : path)
}

/** The beginning of a word that the person goes on typing, so no quote may be left open. */
export function partOfWord(text: string, isHome: boolean): string {
  const [home, rest] = isHome ? [text.slice(0, 2), text.slice(2)] : ['', text]
  // At the beginning, zsh replaces "=ls" by the path of that command.
  return home + rest.replace(/^=|[^\p{L}\p{N}\p{M}_@%+=:,./-]/gu, '\\$&')
}

/** People do not quote the dashes of an option. */
export function optionWord(name: string): string {
  const [dashes] = /^-*/.exec(name)!
  return dashes === name ? name : dashes + shellWord(name.slice(dashes.length))
}

export function itemOf(
  kind: CompletionKindView,
  { name, description, detail }: Suggestion,
  line: string,
): CompletionItem {
  return {
    kind,
    label: name,
    line,
    ...(description && { description }),
    ...(detail && Object.keys(detail).length > 0 && { detail }),
  }
}

export const noCompletions = (line: string, pending = false): CompletionResultView => ({
  line,
  items: [],
  ghost: null,
  afterTab: null,
  hasViKeys: false,
  tokenStart: 0,
  pending,
})

/**
 * Builds every result that a window gets. Hosts and other team members control much of the text, so items with control
 * characters are dropped. Removing only the characters would give the name of a different file.
 */
export function answerWith(
  line: string,
  completions: readonly CompletionItem[],
  others: readonly CompletionItem[],
  charset = 'UTF-8',
): CompletionItem[] {
  const seen = new Set([line])
  const isNew = (item: CompletionItem): boolean => {
    // A request for the AI assistant is the typed line itself, and is never typed.
    if (item.kind === 'ai') return isSafeToType(item.line)
    if (seen.has(item.line) || !isTypeable(item.line, charset) || !isSafeToType(item.label)) return false
    seen.add(item.line)
    return true
  }
  const first = completions.filter(isNew).slice(0, MAX_ITEMS - others.length)
  return [...first, ...others.filter(isNew)].map(withCleanTexts)
}

/** Whether the person sees all of a command that somebody has saved before they accept it. */
export const isWhollyShown = (line: string): boolean => line.length <= MAX_SHOWN_CHARS && isSafeToType(line)

const isSafeToType = (text: string): boolean => text.length <= MAX_LINE_CHARS && !hasUnsafeChars(text)

/** Whether the host receives the same text. Bytes that could not be decoded belong to a name that cannot be typed. */
export const isTypeable = (text: string, charset: string): boolean =>
  isSafeToType(text) && !text.includes('\ufffd') && missingCharacter(charset, text) === undefined

function withCleanTexts({ description, detail, ...item }: CompletionItem): CompletionItem {
  const details = Object.entries(detail ?? {}).map(([name, text]) => [name, clean(text)])
  return {
    ...item,
    ...(description && { description: clean(description) }),
    ...(detail && { detail: Object.fromEntries(details) }),
  }
}

const clean = (text: string): string => cutText(withoutUnsafeChars(text), MAX_DESCRIPTION_CHARS)
