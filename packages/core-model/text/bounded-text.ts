import { z } from 'zod'

/** A string with a maximum length in UTF-16 code units, like `length`. zod counts code points. */
export function boundedText(max: number, text: z.ZodString = z.string()): z.ZodString {
  return text.max(max).check(({ value, issues }) => {
    if (value.length > max && issues.length === 0)
      issues.push({ code: 'too_big', origin: 'string', maximum: max, inclusive: true, input: value, continue: true })
  })
}
