/** Truncates text to `max` UTF-16 code units, without splitting a surrogate pair, which some parsers refuse. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text
  const isInsidePair = /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(max - 1, max + 1))
  return text.slice(0, isInsidePair ? max - 1 : max)
}
