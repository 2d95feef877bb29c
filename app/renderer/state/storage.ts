/** Everything that a window stores itself. All other state is a copy from the main process. */
type Key = `velmarch.ui.${'scale' | 'language' | 'scheme' | 'theme' | 'accent'}` | 'velmarch.sidebar.collapsed'

/** The stored text if it is one of the given values. */
export function readStored<Value extends string>(key: Key, values: readonly Value[]): Value | undefined {
  const stored = readStoredText(key)
  return values.find((value) => value === stored)
}

/** Null if storage is turned off. */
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
    // Storage may be full or turned off: the choice then lasts until the window closes.
  }
}
