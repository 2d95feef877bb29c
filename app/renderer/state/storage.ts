/** All that a window keeps of its own. The rest is a copy of what the main process holds. */
type Key = `velmarch.ui.${'scale' | 'language' | 'scheme' | 'theme' | 'accent'}` | 'velmarch.sidebar.collapsed'

/** The stored text if it is one of the given ones. */
export function readStored<Value extends string>(key: Key, values: readonly Value[]): Value | undefined {
  const stored = readStoredText(key)
  return values.find((value) => value === stored)
}

/** A storage that is turned off holds nothing. */
export function readStoredText(key: Key): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

export function writeStored(key: Key, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // A storage that is full or turned off: the choice still holds until the window closes.
  }
}
