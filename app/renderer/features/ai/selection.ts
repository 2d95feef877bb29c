/** Of a selection as much as this is sent, in characters and in bytes. */
const MAX_SENT = 8192

/**
 * More than is sent goes to the main process, which takes the secrets out before it cuts: half a secret would not be
 * found. Longer than any key beside what is sent.
 */
export const MAX_SCANNED = 65_536

/** The part of a selection that is sent. */
export function sentPart(selection: string): string {
  const { read } = new TextEncoder().encodeInto(selection.slice(0, MAX_SENT), new Uint8Array(MAX_SENT))
  return selection.slice(0, read)
}
