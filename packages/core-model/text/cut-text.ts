/** At most the first `max` UTF-16 units of a text, without half a character at the end: some readers refuse one. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text
  const isInsidePair = /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(max - 1, max + 1))
  return text.slice(0, isInsidePair ? max - 1 : max)
}
