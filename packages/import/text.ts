import { yieldIfOverdue } from '#store/time-slice'

const NUMERIC_TEXT = /^(?:[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?|0x[\da-f]+|0o[0-7]+|0b[01]+)$/i

/** The lines of a text, numbered from 1. Yields to the event loop in between. */
export async function* linesOf(text: string): AsyncGenerator<[text: string, line: number]> {
  let line = 0
  let start = 0
  for (const { 0: ending, index } of text.matchAll(/\r\n?|\n|$/g)) {
    await yieldIfOverdue()
    yield [text.slice(start, index), ++line]
    start = index + ending.length
  }
}

/** Splits and trims a text, and removes empty parts. */
export function partsOf(text: string, separator: string | RegExp): string[] {
  return text
    .split(separator)
    .map((part) => part.trim())
    .filter(Boolean)
}

/** The text before and after the first separator. */
export function splitOnce(text: string, separator: string): [string, string] | undefined {
  const at = text.indexOf(separator)
  return at < 0 ? undefined : [text.slice(0, at), text.slice(at + separator.length)]
}

/** An integer within the limits, given as a number or as text in any notation: "22", "22.0", "0x16". */
export function wholeNumber(value: unknown, lowest: number, highest: number): number | undefined {
  const number = typeof value === 'string' && NUMERIC_TEXT.test(value.trim()) ? Number(value) : value
  const isWithin = typeof number === 'number' && Number.isInteger(number) && number >= lowest && number <= highest
  return isWithin ? number : undefined
}

export function portOf(value: unknown): number | undefined {
  return wholeNumber(value, 1, 65535)
}
