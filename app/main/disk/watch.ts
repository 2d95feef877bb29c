import { type Stats, unwatchFile, watchFile } from 'node:fs'

/** Every 50 ms, ten files would cost over 1 % of a core for as long as they are open. */
const POLL_MS = 250
/** An editor writes in steps; the file counts as saved when it has not changed for this long. Longer than a poll. */
const SETTLED_MS = 300

/**
 * Reports when a file has been created or changed, and has then settled. It watches the name, since editors save by
 * replacing the file. Returns the function that ends the watch.
 */
export function watchSettled(path: string, onChange: () => void): () => void {
  return watchAnyChange(path, (now) => now.nlink > 0 && onChange())
}

/** Like `watchSettled`, but also reports a deleted file. */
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
