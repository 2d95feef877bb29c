/** The most that is sent of a selection, both in characters and in bytes. */
const MAX_SENT = 8192

/**
 * The main process gets more than is sent, because it removes secrets before truncating: a truncated secret would not
 * be recognized. The difference is longer than any key.
 */
export const MAX_SCANNED = 65_536

/** The part of a selection that is sent. */
export function sentPart(selection: string): string {
  const { read } = new TextEncoder().encodeInto(selection.slice(0, MAX_SENT), new Uint8Array(MAX_SENT))
  return selection.slice(0, read)
}
