import { z } from 'zod'

/** A text of at most so many UTF-16 units, as `length` and every cut count them. The library counts code points. */
export function boundedText(max: number, text: z.ZodString = z.string()): z.ZodString {
  return text.max(max).check(({ value, issues }) => {
    if (value.length > max && issues.length === 0)
      issues.push({ code: 'too_big', origin: 'string', maximum: max, inclusive: true, input: value, continue: true })
  })
}
