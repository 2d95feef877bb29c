import { z } from 'zod'

/**
 * A string with a maximum length in UTF-16 code units, like `length`. zod counts code points. In stored records, the
 * maximum may grow but never shrink: longer texts that people have would be cut.
 */
export function boundedText(max: number, text: z.ZodString = z.string()): z.ZodString {
  return text.max(max).check(({ value, issues }) => {
    if (value.length > max && issues.length === 0)
      issues.push({ code: 'too_big', origin: 'string', maximum: max, inclusive: true, input: value, continue: true })
  })
}
