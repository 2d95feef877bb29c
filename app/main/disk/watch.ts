import { type Stats, unwatchFile, watchFile } from 'node:fs'

const POLL_MS = 50
/** An editor writes in steps; the file counts as saved when it has stood still this long. */
const SETTLED_MS = 200

/**
 * Tells when a file has changed or come to be, and has then settled. It goes by the name, since editors save by putting
 * another file in its place. Answers the way to end the watch.
 */
export function watchSettled(path: string, onChange: () => void): () => void {
  return watchAnyChange(path, (now) => now.nlink > 0 && onChange())
}

/** As `watchSettled`, and also when the file has gone. */
export function watchAnyChange(path: string, onChange: (now: Stats) => void): () => void {
  let timer: NodeJS.Timeout | undefined
  const changed = (now: Stats) => {
    clearTimeout(timer)
    timer = setTimeout(onChange, SETTLED_MS, now)
  }
  watchFile(path, { interval: POLL_MS, persistent: false }, changed)
  return () => {
    clearTimeout(timer)
    unwatchFile(path, changed)
  }
}
