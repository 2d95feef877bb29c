import { cutText } from '../text/cut-text.ts'
import { AI_REDACTED, patternMatches, valueMatches, type SecretMatcher, type SecretRange } from './secrets.ts'

export const AI_MAX_PROMPT_CHARS = 4096
const MAX_CONTEXT_CHARS = 1024
/**
 * How far a text is searched beyond its limit, so that a secret which begins before the limit is removed completely.
 * Longer than tokens and URLs that can only be recognized by their end.
 */
const CUT_MARGIN = 8192

export interface RedactedText {
  text: string
  /** The placeholders in the text, with the kind of the secret that each replaces. */
  spans: SecretRange[]
}

export interface AiRequestTexts<Text> {
  prompt: Text
  selectedText?: Text
  context?: Text
}

/** Prepares the texts for an AI provider: without secrets, and truncated to their limits. */
export function redactAiRequest(
  { prompt, selectedText, context }: AiRequestTexts<string>,
  matcher: SecretMatcher,
  selectedLimit: number,
): AiRequestTexts<RedactedText> {
  const margin = Math.max(CUT_MARGIN, matcher.longest)
  const request = prompt.slice(0, AI_MAX_PROMPT_CHARS + margin)
  const selection = selectedText?.slice(0, selectedLimit + margin)
  const line = context?.slice(0, MAX_CONTEXT_CHARS + margin)

  // The joined text is searched too, because a password option may end the prompt, and its value begin the selection.
  const joined = `${request} ${selection ?? ''}`
  const selectionStart = request.length + 1
  // Searched separately for patterns that depend on line starts. Stored secrets are found in the joined text.
  const inSelection = findSecrets(selection ?? '').map((range) => shift(range, selectionStart))
  const found = mergeRanges([...findSecrets(joined, matcher), ...inSelection], joined)
  return {
    prompt: replaceRanges(request, clip(found, 0, request.length), AI_MAX_PROMPT_CHARS),
    ...(selection !== undefined && {
      selectedText: replaceRanges(selection, clip(found, selectionStart, joined.length), selectedLimit),
    }),
    ...(line !== undefined && {
      context: replaceRanges(line, mergeRanges(findSecrets(line, matcher), line), MAX_CONTEXT_CHARS),
    }),
  }
}

/** Truncates a text to a number of UTF-8 bytes. */
export function clampRedacted({ text, spans }: RedactedText, maxBytes: number): RedactedText {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(maxBytes))
  return { text: text.slice(0, read), spans: clip(spans, 0, read) }
}

/** Ignores placeholders that are already in the text. */
function findSecrets(text: string, matcher?: SecretMatcher): SecretRange[] {
  const placeholders = Array.from(text.matchAll(/\[REDACTED\]/g), ({ index }) => index)
  const found = [...patternMatches(text), ...(matcher ? valueMatches(text, matcher) : [])]
  return found
    .flatMap((range) => {
      const inside = placeholders.filter((at) => at < range.end && at + AI_REDACTED.length > range.start)
      const starts = [range.start, ...inside.map((at) => at + AI_REDACTED.length)]
      return starts.map((start, index) => ({ ...range, start, end: inside[index] ?? range.end }))
    })
    .filter(({ start, end }) => text.slice(start, end).trim() !== '')
}

/** Sorts the ranges. Those that overlap, or have only spaces between them, are merged. */
function mergeRanges(found: readonly SecretRange[], text: string): SecretRange[] {
  const merged: SecretRange[] = []
  for (const range of found.toSorted((a, b) => a.start - b.start || b.end - a.end)) {
    const last = merged.at(-1)
    if (last && text.slice(last.end, range.start).trim() === '') last.end = Math.max(last.end, range.end)
    else merged.push({ ...range })
  }
  return merged
}

/** A secret that begins before the limit is replaced completely, and the text ends after its placeholder. */
function replaceRanges(text: string, ranges: readonly SecretRange[], limit: number): RedactedText {
  const spans: SecretRange[] = []
  let redacted = ''
  let at = 0
  for (const { start, end, kind } of ranges) {
    if (start >= limit) break
    redacted += text.slice(at, start)
    spans.push({ start: redacted.length, end: redacted.length + AI_REDACTED.length, kind })
    redacted += AI_REDACTED
    at = end
  }
  if (at < limit) redacted += cutText(text.slice(at), limit - at)
  return { text: redacted, spans }
}

/** The parts of the ranges between two positions, relative to the first. */
function clip(ranges: readonly SecretRange[], from: number, to: number): SecretRange[] {
  return ranges
    .map(({ start, end, kind }) => ({ start: Math.max(start, from) - from, end: Math.min(end, to) - from, kind }))
    .filter(({ start, end }) => start < end)
}

function shift({ start, end, kind }: SecretRange, by: number): SecretRange {
  return { start: start + by, end: end + by, kind }
}
